// A small network from end to end, as a user writes it.
#include "layer.h"

template <class T> struct Network : testing::Test {};
TYPED_TEST_SUITE(Network, Precisions);

TYPED_TEST(Network, Classifies)
{
    using T = TypeParam;
    const unsigned image[] = {4, 4, 1, 1}, features[] = {4, 4, 2, 1}, filter[] = {3, 3, 1, 2}, pooled[] = {2, 2, 2, 1};
    const unsigned one[] = {1, 1}, two[] = {2, 2};
    const int padding[] = {-1, -1}, none[] = {0, 0};

    Layer<T> convolution(DNN(ConvolutionCreateForwardBias), DNN_CONVOLUTION, 4, image, features, filter, one, padding,
                         DNN_LEADING_OFFSETS);
    const Layout<T> maps = convolution.layout(DNN_DST);
    Layer<T> relu(DNN(ReLUCreateForward), maps.p, T(0.5));
    Layer<T> pooling(DNN(PoolingCreateForward), DNN_MAXIMUM, maps.p, two, two, none, DNN_LEADING_OFFSETS);
    Layer<T> scores(DNN(InnerProductCreateForwardBias), 4, pooled, 2);
    // Pooling's result goes to the inner product without conversion, so the two layouts must
    // compare equal.
    EXPECT_EQ(DNN(LayoutCompare)(pooling.layout(DNN_DST).p, scores.layout(DNN_SRC).p), 1u);

    convolution.set(DNN_SRC, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16});
    convolution.set(DNN_FILTER, {1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 0, -1, 2, 0, -2, 1, 0, -1});
    convolution.set(DNN_BIAS, {-60, 5});
    scores.set(DNN_FILTER, {1, 2, 3, 4, 5, 6, 7, 8, 1, 0, 0, 0, 0, 0, 0, -1});
    scores.set(DNN_BIAS, {1, 2});
    relu.resources[DNN_SRC] = relu.resources[DNN_DST] = convolution.at(DNN_DST);  // in place
    pooling.resources[DNN_SRC] = relu.at(DNN_DST);
    scores.resources[DNN_SRC] = pooling.at(DNN_DST);
    int* const places = (int*)pooling.at(DNN_WORKSPACE);
    scores.at(DNN_DST);

    // The order matters: relu, pooling and scores read the buffer that the layer before them has
    // just written.
    for (Layer<T>* layer : {&convolution, &relu, &pooling, &scores}) layer->run();
    // First value: the filter of ones gives 1+2+3+5+6+7+9+10+11 = 54 at place 5, the bias -60
    // makes it -6 and the slope 0.5 makes it -3, the maximum of its window.
    EXPECT_EQ(pooling.get(DNN_DST), (std::vector<T>{-3, 3, 30, 39, -0.5, 33, -0.5, 49}));
    // Places count within one 4 x 4 map, so 5 is column 1 of row 1, and the second map counts from
    // 0 again.
    EXPECT_EQ(std::vector<int>(places, places + 8), (std::vector<int>{5, 6, 9, 10, 1, 7, 13, 11}));
    // The first row of weights gives 833 and its bias 1 more; the second gives -3 - 49 + 2 = -50.
    EXPECT_EQ(scores.get(DNN_DST), (std::vector<T>{834, -50}));
}
