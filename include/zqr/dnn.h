/* Layers of neural networks, forward and backward, as primitives that are made once and run often:

       DnnPrimitive* relu;
       zqr_dnn_r7v_ReLUCreateForward_F32(&relu, 0, layout, 0);
       void* resources[32] = {x, y};                      (indexed by the DNN_... slots below)
       zqr_dnn_r7v_Execute_F32(relu, resources);
       zqr_dnn_r7v_Delete_F32(relu);

   _F32 works on floats, _F64 on doubles. Functions that return an int answer a status. Sizes and strides list the
   dimension that varies fastest first: {width, height, channels, images}; strides count elements. A primitive tells the
   layout of each of its resources; data in another one pass through a conversion. One primitive runs once at a time. */
#pragma once
#ifdef __cplusplus
extern "C" {
#endif

enum {
    DNN_SUCCESS = 0,
    DNN_BAD_ARGUMENT = -1,
    DNN_ALLOCATION_FAILED = -3,
    DNN_UNSUPPORTED_DIMENSION = -4,
    DNN_NOT_IMPLEMENTED = -127
};

/* Places in the array of resources. DIFF_ is the gradient of a loss with respect to the rest of the name. */
enum {
    DNN_SRC = 0,
    DNN_DST = 1,
    DNN_FILTER = 2, /* normalizations of a batch: all scales, then all shifts */
    DNN_BIAS = 3,   /* of a batch: the means */
    DNN_DIFF_SRC = 4,
    DNN_DIFF_FILTER = 5,
    DNN_DIFF_BIAS = 6, /* of a batch: the variances */
    DNN_DIFF_DST = 7,
    DNN_WORKSPACE = 8, /* kept from the forward to the backward run; its layout tells how large it is */
    DNN_MULTIPLE_SRC = 16,
    DNN_MULTIPLE_DST = 24
};

enum { DNN_CONVOLUTION = 1, DNN_MAXIMUM = 3, DNN_MINIMUM = 4, DNN_AVERAGE_INSIDE = 5, DNN_AVERAGE_WINDOW = 6 };

/* Offsets are those of the first window from the first element, and the same at the far end: -1 is one element of
   padding. DNN_LEADING_OFFSETS derives the far ones from the sizes. With DNN_ALL_OFFSETS the array has twice as many
   numbers, near ends first: {left, top, right, bottom}. Where the last window of a pooling reaches too far, it counts
   with DNN_LEADING_OFFSETS, not with DNN_ALL_OFFSETS. */
enum { DNN_LEADING_OFFSETS = 0, DNN_ALL_OFFSETS = 256 };

enum { DNN_SIMPLE = 0, DNN_NBX_DATA = 1, DNN_NBX_FILTER_FORWARD = 2, DNN_NBX_FILTER_BACKWARD = 3, DNN_BLOCKED = 4 };

typedef struct DnnPrimitive DnnPrimitive;

typedef struct DnnLayout {
    unsigned format, flags, dimension;
    unsigned sizes[32], strides[32];
    unsigned elementSize;
    unsigned (*rangePhysical)(const struct DnnLayout*);                 /* elements that a buffer spans */
    unsigned (*offsetLogical)(const struct DnnLayout*, unsigned index); /* place of an element, counted densely */
    union {
        struct {
            unsigned padW, padH, groups;
        } nbx;
        struct {
            unsigned physicalDimension, blockSizes[32];
            unsigned blockStrides[64]; /* for each dimension from block to block, then inside a block */
            unsigned baseOffset;
        } blocked;
    } tail;
} DnnLayout;

#define ZQR_DNN_CONVOLUTION(direction, P)                                                                              \
    int zqr_dnn_r7v_ConvolutionCreate##direction##_##P(                                                                \
        DnnPrimitive**, void* attributes, unsigned algorithm, unsigned dimension, const unsigned source[],             \
        const unsigned destination[], const unsigned filter[], const unsigned strides[], const int offsets[],          \
        unsigned border);                                                                                              \
    int zqr_dnn_r7v_GroupsConvolutionCreate##direction##_##P(                                                          \
        DnnPrimitive**, void* attributes, unsigned algorithm, unsigned groups, unsigned dimension,                     \
        const unsigned source[], const unsigned destination[], const unsigned filter[], const unsigned strides[],      \
        const int offsets[], unsigned border);
#define ZQR_DNN_INNER_PRODUCT(direction, P)                                                                            \
    int zqr_dnn_r7v_InnerProductCreate##direction##_##P(DnnPrimitive**, void* attributes, unsigned dimension,          \
                                                        const unsigned source[], unsigned channels);
#define ZQR_DNN_POOLING(direction, P)                                                                                  \
    int zqr_dnn_r7v_PoolingCreate##direction##_##P(DnnPrimitive**, void* attributes, unsigned algorithm,               \
                                                   const DnnLayout* source, const unsigned window[],                   \
                                                   const unsigned strides[], const int offsets[], unsigned border);
#define ZQR_DNN_BATCH_NORMALIZATION(direction, P, T)                                                                   \
    int zqr_dnn_r7v_BatchNormalizationCreate##direction##_##P(DnnPrimitive**, void* attributes, const DnnLayout*,      \
                                                              T epsilon);
#define ZQR_DNN_BATCH_NORMALIZATION_V2(direction, P, T)                                                                \
    int zqr_dnn_r7v_BatchNormalizationCreate##direction##_v2_##P(DnnPrimitive**, void* attributes, const DnnLayout*,   \
                                                                 T epsilon, unsigned flags);

#define ZQR_DNN(P, T)                                                                                                  \
    /* Any primitive. Only Execute runs one; attributes are always null. */                                            \
    int zqr_dnn_r7v_Execute_##P(DnnPrimitive*, void* resources[]);                                                     \
    int zqr_dnn_r7v_ExecuteAsync_##P(DnnPrimitive*, void* resources[]);                                                \
    int zqr_dnn_r7v_WaitFor_##P(DnnPrimitive*);                                                                        \
    int zqr_dnn_r7v_Delete_##P(DnnPrimitive*);                                                                         \
    int zqr_dnn_r7v_PrimitiveAttributesCreate_##P(void** attributes);                                                  \
    int zqr_dnn_r7v_PrimitiveGetAttributes_##P(DnnPrimitive*, void** attributes);                                      \
    int zqr_dnn_r7v_PrimitiveAttributesDestroy_##P(void* attributes);                                                  \
                                                                                                                       \
    /* Layouts, and buffers for them. Create wants strides; Fill writes into a record of the caller, and takes null    \
       for dense ones. */                                                                                              \
    int zqr_dnn_r7v_LayoutCreate_##P(DnnLayout**, unsigned dimension, const unsigned sizes[],                          \
                                     const unsigned strides[]);                                                        \
    int zqr_dnn_r7v_LayoutCreateFromPrimitive_##P(DnnLayout**, DnnPrimitive*, unsigned slot);                          \
    int zqr_dnn_r7v_LayoutDelete_##P(DnnLayout*);                                                                      \
    int zqr_dnn_r7v_LayoutFillSimple_##P(DnnLayout*, unsigned flags, unsigned dimension, const unsigned sizes[],       \
                                         const unsigned strides[]);                                                    \
    int zqr_dnn_r7v_LayoutFillBlk_##P(DnnLayout*, unsigned flags, unsigned dimension, const unsigned sizes[],          \
                                      const unsigned block_sizes[], const unsigned block_strides[],                    \
                                      unsigned base_offset);                                                           \
    unsigned zqr_dnn_r7v_LayoutCompare_##P(const DnnLayout*, const DnnLayout*); /* 1: the same */                      \
    unsigned zqr_dnn_r7v_LayoutGetMemorySize_##P(const DnnLayout*);             /* bytes, 0: none can hold it */       \
    unsigned zqr_dnn_r7v_LayoutSerializationBufferSize_##P(void);                                                      \
    int zqr_dnn_r7v_LayoutSerialize_##P(const DnnLayout*, void* buffer);                                               \
    int zqr_dnn_r7v_LayoutDeserialize_##P(DnnLayout**, const void* buffer);                                            \
    int zqr_dnn_r7v_AllocateBuffer_##P(void** buffer, const DnnLayout*);                                               \
    int zqr_dnn_r7v_ReleaseBuffer_##P(void* buffer);                                                                   \
                                                                                                                       \
    int zqr_dnn_r7v_ConversionCreate_##P(DnnPrimitive**, const DnnLayout* from, const DnnLayout* to);                  \
    int zqr_dnn_r7v_ConversionExecute_##P(DnnPrimitive*, void* source, void* destination);                             \
                                                                                                                       \
    /* Filters are {width, height, input channels, output channels}. With several groups their number comes fifth, and \
       the channels are those of one group. */                                                                         \
    ZQR_DNN_CONVOLUTION(Forward, P)                                                                                    \
    ZQR_DNN_CONVOLUTION(ForwardBias, P)                                                                                \
    ZQR_DNN_CONVOLUTION(BackwardData, P)                                                                               \
    ZQR_DNN_CONVOLUTION(BackwardFilter, P)                                                                             \
    int zqr_dnn_r7v_ConvolutionCreateBackwardBias_##P(DnnPrimitive**, void* attributes, unsigned algorithm,            \
                                                      unsigned dimension, const unsigned destination[]);               \
    int zqr_dnn_r7v_GroupsConvolutionCreateBackwardBias_##P(DnnPrimitive**, void* attributes, unsigned algorithm,      \
                                                            unsigned groups, unsigned dimension,                       \
                                                            const unsigned destination[]);                             \
                                                                                                                       \
    /* Each output is a weighted sum of the whole image: filters are {elements of an image, channels}. The bias alone  \
       wants destination {channels, images}. */                                                                        \
    ZQR_DNN_INNER_PRODUCT(Forward, P)                                                                                  \
    ZQR_DNN_INNER_PRODUCT(ForwardBias, P)                                                                              \
    ZQR_DNN_INNER_PRODUCT(BackwardData, P)                                                                             \
    ZQR_DNN_INNER_PRODUCT(BackwardFilter, P)                                                                           \
    int zqr_dnn_r7v_InnerProductCreateBackwardBias_##P(DnnPrimitive**, void* attributes, unsigned dimension,           \
                                                       const unsigned destination[]);                                  \
                                                                                                                       \
    /* Algorithms DNN_MAXIMUM to DNN_AVERAGE_WINDOW. All of them need a workspace, an int for each output. */          \
    ZQR_DNN_POOLING(Forward, P)                                                                                        \
    ZQR_DNN_POOLING(Backward, P)                                                                                       \
                                                                                                                       \
    /* y = x for positive x, else slope x. Here and below layouts of gradients precede those of data. */               \
    int zqr_dnn_r7v_ReLUCreateForward_##P(DnnPrimitive**, void* attributes, const DnnLayout*, T slope);                \
    int zqr_dnn_r7v_ReLUCreateBackward_##P(DnnPrimitive**, void* attributes, const DnnLayout* gradients,               \
                                           const DnnLayout* data, T slope);                                            \
                                                                                                                       \
    /* y = x / (k + alpha / size * sum of x squared over `size` neighbouring channels) ** beta. The workspace must not \
       be null, but nothing reads or writes it. */                                                                     \
    int zqr_dnn_r7v_LRNCreateForward_##P(DnnPrimitive**, void* attributes, const DnnLayout*, unsigned size, T alpha,   \
                                         T beta, T k);                                                                 \
    int zqr_dnn_r7v_LRNCreateBackward_##P(DnnPrimitive**, void* attributes, const DnnLayout* gradients,                \
                                          const DnnLayout* data, unsigned size, T alpha, T beta, T k);                 \
                                                                                                                       \
    /* Each channel gets mean 0 and variance 1, then scale and shift. The first three keep means and gradients of      \
       scales and shifts in the workspace, four numbers a channel, from which the third takes the latter; the v2 forms \
       have slots for them, and flags: 1 uses given means and variances, 2 scales and shifts. */                       \
    ZQR_DNN_BATCH_NORMALIZATION(Forward, P, T)                                                                         \
    ZQR_DNN_BATCH_NORMALIZATION(BackwardData, P, T)                                                                    \
    ZQR_DNN_BATCH_NORMALIZATION(BackwardScaleShift, P, T)                                                              \
    ZQR_DNN_BATCH_NORMALIZATION_V2(Forward, P, T)                                                                      \
    ZQR_DNN_BATCH_NORMALIZATION_V2(Backward, P, T)                                                                     \
                                                                                                                       \
    /* Up to 8 tensors one after the other by channels; up to 7 parts of one; up to 7 added. */                        \
    int zqr_dnn_r7v_ConcatCreate_##P(DnnPrimitive**, void* attributes, unsigned count, DnnLayout* const sources[]);    \
    int zqr_dnn_r7v_SplitCreate_##P(DnnPrimitive**, void* attributes, unsigned count, const DnnLayout* source,         \
                                    const unsigned channels[]);                                                        \
    int zqr_dnn_r7v_SumCreate_##P(DnnPrimitive**, void* attributes, unsigned count, const DnnLayout*,                  \
                                  const T factors[]);                                                                  \
    int zqr_dnn_r7v_ScaleCreate_##P(DnnPrimitive**, void* attributes, const DnnLayout*, T factor);
ZQR_DNN(F32, float)
ZQR_DNN(F64, double)
#undef ZQR_DNN
#undef ZQR_DNN_CONVOLUTION
#undef ZQR_DNN_INNER_PRODUCT
#undef ZQR_DNN_POOLING
#undef ZQR_DNN_BATCH_NORMALIZATION
#undef ZQR_DNN_BATCH_NORMALIZATION_V2

#ifdef __cplusplus
}
#endif
