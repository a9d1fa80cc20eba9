// Walking the platform's lists of records that begin with their link.
#pragma once
#include <cstddef>

#include "cfg.h"

// All records of a list, for a range-based loop. The record at hand may be removed from the
// list inside the loop; others may not.
template <class T> class ListOf
{
public:
    explicit ListOf(const DLL_LIST &stList) : stList(stList) {}

    class Iterator
    {
    public:
        Iterator(const DLL_LIST &stList, DLL_NODE *pstNode) : pstList(&stList), pstNode(pstNode) { LookAhead(); }
        T &operator*() const { return *reinterpret_cast<T *>(pstNode); }
        bool operator!=(const Iterator &other) const { return pstNode != other.pstNode; }
        Iterator &operator++()
        {
            pstNode = pstNext;
            LookAhead();
            return *this;
        }

    private:
        void LookAhead() { pstNext = pstNode ? PLT_ListNext(pstList, pstNode) : nullptr; }
        const DLL_LIST *pstList;
        DLL_NODE *pstNode, *pstNext;
    };

    Iterator begin() const { return {stList, PLT_ListFirst(&stList)}; }
    Iterator end() const { return {stList, nullptr}; }

private:
    const DLL_LIST &stList;
};

// The first record, or null.
template <class T> T *ListHead(const DLL_LIST &stList)
{
    return reinterpret_cast<T *>(PLT_ListFirst(&stList));
}
