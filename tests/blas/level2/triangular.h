// Triangular systems in every storage, with NaN wherever nothing may be read.
#pragma once

#include "operands.h"
#include <string>


struct Shape {
    Storage::Form form;
    char uplo, trans, diag;
    int n, k = 0;
    int lda = 0;  // at least what the form needs
};

// op(A), stored as the form says.
template <class T> struct Triangular : Array<T>, Shape {
    Storage storage;

    static Storage storage_of(const Shape& s)
    {
        const bool upper = s.uplo == 'U';
        const int k = s.form == Storage::band ? s.k : s.n;
        const int lda = s.lda ? s.lda : s.form == Storage::band ? k + 2 : s.n + 1;
        return {s.form, s.uplo, s.n, s.n, upper ? 0 : k, upper ? k : 0, lda};
    }
    Triangular(const Shape& s, int shift) : Array<T>(storage_of(s).size(), shift), Shape(s), storage(storage_of(s))
    {
        for (int j = 0; j < n; j++) {
            for (int i = 0; i < n; i++) {
                if (storage.place(i, j) < 0 || (i == j && diag != 'N')) continue;
                T& t = this->data()[storage.place(i, j)] = number<T>();
                if (i == j) t = t + T(2);
                else if (n > 9) t = t * T(Real<T>(4.0 / n));  // keeps the inverse small
            }
        }
    }
    // Element i, j of op(A); zero outside the triangle.
    T operator()(int i, int j)
    {
        if (trans != 'N') std::swap(i, j);
        const int at = storage.place(i, j);
        const T t = at < 0 ? T(0) : i == j && diag != 'N' ? T(1) : this->data()[at];
        return trans == 'C' ? conj(t) : t;
    }
    void call(Routine* routine, T* x, int inc)
    {
        const T* a = this->data();
        const int lda = storage.lda;
        if (form == Storage::full) routine(&uplo, &trans, &diag, &n, a, &lda, x, &inc);
        else if (form == Storage::packed) routine(&uplo, &trans, &diag, &n, a, x, &inc);
        else routine(&uplo, &trans, &diag, &n, &k, a, &lda, x, &inc);
    }
};
