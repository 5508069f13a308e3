// Scripts made at random of calls, texts, fields, structures, arrays and references. Whatever one does,
// errors included, both copies of the loop must agree on it.
#include "random_code.h"

namespace {

constexpr int ROUTINES = 6;

class Author : RandomAuthor {
public:
    explicit Author(uint32_t seed) : RandomAuthor(seed) {}

    // Each routine calls only those before it. The last statement tells all that the routine can see.
    std::string class_source() {
        std::string source =
            "global type n_mixer from nonvisualobject\nend type\ntype variables\n"
            "string label = \"L\", labels[3]\nlong count, numbers[]\nn_mixer other\ns_pair pair, pairs[2]\n"
            "end variables\n"
            "public function n_mixer mark (ref string text);\ntext += \"!\"\nreturn this\nend function\n"
            "public function long sum (long list[], ref long calls);\n"
            "long i, total\ncalls++\nfor i = 1 to UpperBound(list)\ntotal += list[i]\nnext\n"
            "return total\nend function\n"
            "public function long grown (long list[], ref long last);\n"
            "list[UpperBound(list) + 1] = last\nlast = UpperBound(list)\nreturn list[1]\nend function\n"
            "public function s_pair renamed (s_pair given, string name);\n"
            "given.name = name\ngiven.size++\nreturn given\nend function\n"
            "public function string told (s_pair given, dec{1} factor);\n"
            "return given.name + String(given.size * factor)\nend function\n"
            "public function string dropped (string text);\nSetNull(other)\nreturn text\nend function\n";
        for (callable_ = 0; callable_ < ROUTINES; ++callable_) {
            const bool is_read_only = callable_ % 3 == 2;
            const bool has_structure = callable_ % 2;
            targets_ = {"b", "own", "label", "labels[2]", "pair.name", "pairs[1].name"};
            if (!is_read_only)
                targets_.emplace_back("a");
            structures_ = {"pair", "pairs[1]", "pairs[2]"};
            if (has_structure)
                structures_.emplace_back("held");
            source += "public function string r" + std::to_string(callable_) + " (" +
                      (is_read_only ? "readonly " : "") + "string a, string b, long n, n_mixer peer);\n" +
                      "string own\nlong list[], last = n\nn_mixer near\n" +
                      (has_structure ? "s_pair held\n" : "");
            for (size_t count = below(6) + 1; count--;)
                source += statement() + "\n";
            source += "return " + text(2) + "\nend function\n";
        }
        return source;
    }

private:
    std::string object() { return one_of({"peer", "near", "other", "this"}); }

    std::string call(int depth) {
        if (!callable_)
            return "a";
        std::string made = one_of({"", "", "peer."}) + "r" + std::to_string(below(callable_)) + "(";
        made += text(depth) + ", ";
        made += text(depth) + ", ";
        made += number(depth) + ", ";
        return made + one_of({"peer", "this"}) + ")";
    }

    // In the pattern $T, $N, $C and $O become a text, a number, a call and an object; $V and $S variables.
    std::string fill(std::string_view pattern, int depth) {
        std::string filled;
        for (size_t at = 0; at < pattern.size(); ++at) {
            switch (pattern[at] == '$' ? pattern[++at] : 0) {
            case 'T': filled += text(depth); break;
            case 'N': filled += number(depth); break;
            case 'C': filled += call(depth); break;
            case 'O': filled += object(); break;
            case 'V': filled += one_of(targets_); break;
            case 'S': filled += one_of(structures_); break;
            default: filled += pattern[at];
            }
        }
        return filled;
    }

    std::string text(int depth) {
        if (depth == 0 || below(3) == 0)
            return fill(one_of({"$V", "$V", "a", "\"\"", "\"x\"", "\"a longer text\"", "peer.label"}), 0);
        return fill(one_of({"$T + $T", "$T + $T", "$C", "$C", "Mid($T, $N, 3)", "Upper($T)", "String($N)",
                            "Left($T, 9)"}),
                    depth - 1);
    }

    std::string number(int depth) {
        if (depth == 0)
            return one_of({"n", "count", "2", "pair.size"});
        return fill(one_of({"Len($T)", "Asc($T)", "Pos($T, $T)", "Mod($N + $N, 7)", "Long($T)"}), depth - 1);
    }

    std::string statement() {
        return fill(one_of({"$V = $T",
                            "$V = $T",
                            "$V = $V",
                            "mark($V).label = $T",
                            "$V = mark(label).label",
                            "if n = 3 then return mark($V).label",
                            "$V += $T",
                            "$V = Right($T, 20)",
                            "count = $N",
                            "count += $N",
                            "pair.size = $N",
                            "$S = $S",
                            "$S = $S",
                            "near = $O",
                            "other = $O",
                            "other = create n_mixer",
                            "other.label = dropped($T)",
                            "peer.label = $C",
                            "peer.pair.size = Len($C)",
                            "$S = renamed($S, $T)",
                            "$V = told($S, 1.25)",
                            "list[Len($T) + 1] = $N",
                            "numbers[Len($T) + 1] = $N",
                            "count = sum(list, last) + sum(numbers, list[1]) + sum(list, list[1])",
                            "count += grown(list, last) + grown(numbers, count) + last",
                            "near = create n_mixer",
                            "if IsValid($O) then count++",
                            "if $T = $T then return $T",
                            "if $T <> $T then $V = $T",
                            "if $T < $T then count--",
                            "if count = 5 then SetNull(own)",
                            "if count = 11 then label = $O.label"}),
                    2);
    }

    int callable_ = 0;
    std::vector<std::string> targets_, structures_;
};

// A call is unseen only from its second time on, so each is made several times.
constexpr const char* DRIVER = R"(
n_mixer mixer, peer
string told, given = "given"
long round
mixer = create n_mixer
peer = create n_mixer
for round = 1 to 4
    try
        told += "|" + String(mixer.r5(given, "b" + String(round), round, peer), "@;null")
        told += "|" + String(mixer.r4(mixer.label, peer.label, round, mixer), "@;null")
        told += "|" + String(peer.r2(mixer.pair.name, given, round, mixer), "@;null")
    catch (runtimeerror failure)
        told += "|" + String(failure.number)
    end try
next
return {told, given, mixer.label, mixer.labels[2], mixer.count, mixer.pair.name, mixer.pair.size, mixer.pairs[1].name, mixer.pairs[2].name, peer.label, peer.count, IsValid(mixer.other), UpperBound(mixer.numbers), peer.pair.size})";

class RandomScripts : public RandomCode {};

TEST_P(RandomScripts, BothCopiesOfTheLoopAgree) {
    const std::string mixer = Author(GetParam()).class_source();
    ASSERT_NO_FATAL_FAILURE(compile_scripts(
        {DRIVER}, {{u"n_mixer.udo", mixer},
                   {u"s_pair.str",
                    "global type s_pair from structure\nstring name\nlong size\ndouble weight\nend type\n"}}))
        << mixer;
    expect_both_copies_agree(mixer);
}

INSTANTIATE_TEST_SUITE_P(Seeds, RandomScripts, testing::Range(0u, 32u));

} // namespace
