// A long text that is packed again and again while little of it changes.
//
// It is kept as pieces of a few hundred entries, each deflated alone and ending on a byte. Laid
// end to end they are one ordinary deflate stream, and the text's checksum follows from theirs.
// So a change costs the packing of its piece, and an archive the copying of what is packed.
#pragma once
#include <cstdint>
#include <map>
#include <string>
#include <string_view>

namespace board
{

class PackedText
{
public:
    // The entries stand in the order of their places. An empty text removes the entry.
    void Set(std::string place, std::string text);
    void Clear() { pieces.clear(); }
    std::string Whole() const;

    struct Archive {
        std::string bytes; // empty: memory was short
        uint32_t checksum; // of the member's text
    };
    // A zip archive with the text as its only member.
    Archive Pack(std::string_view member);

private:
    struct Piece {
        std::map<std::string, std::string> entries;
        std::string packed; // empty after a change
        uint32_t checksum = 0, length = 0;

        std::string Text() const;
        bool Deflate();
    };
    std::map<std::string, Piece> pieces; // by a place that none of the piece's is below
};

} // namespace board
