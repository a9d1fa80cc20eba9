// On a product without virtual systems a thread of its own puts saved files into their places, and meanwhile the board
// serves everybody else. Here that thread waits before one of its steps, which are the files that it renames or flushes.
#pragma once

class HeldSave
{
public:
    explicit HeldSave(unsigned step); // from 1 on; 0: none, they are only counted
    ~HeldSave();                      // it goes on
    HeldSave(const HeldSave &) = delete;
    HeldSave &operator=(const HeldSave &) = delete;

    static unsigned Steps(); // so far
    static void Release();
};
