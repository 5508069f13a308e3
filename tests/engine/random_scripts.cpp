// Scripts made at random of calls, texts, bytes, fields, structures, arrays, references and values of any
// type. Whatever one does, errors included, both copies of the loop must agree on it.
#include "random_code.h"

namespace {

// Six is also the period of the two flags in class_source: every third routine takes a readonly
// text and every second one has a structure, so r0 to r5 meet all four pairings. DRIVER needs r5,
// r4 and r2 to exist.
constexpr int ROUTINES = 6;

// What each class made here has besides its random routines.
constexpr const char* MIXER = R"(global type n_mixer from nonvisualobject
end type
type variables
string label = "L", labels[3]
long count, numbers[]
n_mixer other
n_made made
s_pair pair, pairs[2]
s_box box, boxes[]
s_owner owner, owners[]
any thing
blob data
byte one
end variables
public function n_mixer mark (ref string text);
text += "!"
return this
end function
public function long sum (long list[], ref long calls);
long i, total
calls++
for i = 1 to UpperBound(list)
    total += list[i]
next
return total
end function
public function long grown (long list[], ref long last);
list[UpperBound(list) + 1] = last
last = UpperBound(list)
return list[1]
end function
public function s_pair renamed (s_pair given, string name);
given.name = name
given.size++
return given
end function
public function s_pair fresh (string name, long size);
s_pair own
own.name = name
own.size = size
return own
end function
public function long edited (ref s_pair given, ref long size, ref string name);
size++
given.size += 2
name += "e"
if size > 3 then given = pair
return size
end function
public function s_box boxed (s_box given, s_pair more);
given.list[UpperBound(given.list) + 1] = given.first
given.first = more
if UpperBound(given.list) > 5 then given = box
return given
end function
public function s_owner handed (s_owner owner, n_made thing);
if IsValid(thing) then owner.pair.size = thing.size
owner.thing = thing
thing = made
return owner
end function
public function string told (s_pair given, dec{1} factor);
return given.name + String(given.size * factor)
end function
public function string dropped (string text);
SetNull(other)
return text
end function
public function any kept (any given);
thing = given
return thing
end function
public function string last (string text, long n);
n_made own
own = create n_made
own.size += n
if n > 5 then made = own
return text + String(own.size)
end function
public function long ended (long n);
if n = 4 then destroy made
return n
end function
)";

// s_owner has a field of type n_mixer, and n_mixer has fields of type s_owner, so the test hands
// these sources to the compiler together with the class made at random. The constructor of n_made
// sets size to 7, so last("x", 3) returns "x10".
constexpr std::pair<const char16_t*, const char*> OTHER_SOURCES[] = {
    {u"s_pair.str", "global type s_pair from structure\nstring name\nlong size\ndouble weight\nend type\n"},
    {u"s_box.str", "global type s_box from structure\ns_pair first\ns_pair list[]\nend type\n"},
    {u"s_owner.str",
     "global type s_owner from structure\nn_made thing\ns_pair pair\nn_mixer friend\nend type\n"},
    {u"n_made.udo", "global type n_made from nonvisualobject\nlong size\nend type\n"
                    "event constructor;\nsize = 7\nend event\n"},
};

class Author : RandomAuthor {
public:
    explicit Author(uint32_t seed) : RandomAuthor(seed) {}

    // Each routine calls only those before it. The last statement tells all that the routine can see.
    std::string class_source() {
        // The helpers in MIXER change parameters that they take by value, and the caller must not
        // see it. When grown gets the list {4} and a last of 9, its copy becomes {4, 9}, last
        // becomes 2 and the result is 4, while the caller's list is still {4}.
        std::string source = MIXER;
        for (callable_ = 0; callable_ < ROUTINES; ++callable_) {
            // True for r2 and r5, and it covers only the parameter a. The driver passes
            // mixer.pair.name to r2 as a and mixer as peer, so a call on peer may change that
            // field while r2 still reads a.
            const bool is_read_only = callable_ % 3 == 2;
            const bool has_structure = callable_ % 2;
            // These are assigned and also passed by reference to mark and edited, so a joins them
            // only where it is not readonly. The list is set afresh for each routine, or an a
            // added for the one before would remain.
            targets_ = {"b", "own", "label", "labels[2]", "pair.name", "pairs[1].name"};
            if (!is_read_only)
                targets_.emplace_back("a");
            // The driver fills boxes[1] in both mixer and peer, the only objects that the random
            // routines run on, so that element is there to be read. held may be listed only in the
            // routines that declare it.
            structures_ = {"pair", "pairs[1]", "pairs[2]", "box.first", "boxes[1].first"};
            if (has_structure)
                structures_.emplace_back("held");
            source += "public function string r" + std::to_string(callable_) + " (" +
                      (is_read_only ? "readonly " : "") + "string a, string b, long n, n_mixer peer);\n" +
                      "string own\nlong list[], last = n\nn_mixer near\nany loose\n" +
                      (has_structure ? "s_pair held\n" : "");
            // One to six statements, as below(6) gives 0 to 5 and count-- tests the value before
            // lowering it.
            for (size_t count = below(6) + 1; count--;)
                source += statement() + "\n";
            source += "return " + text(2) + "\nend function\n";
        }
        return source;
    }

private:
    // near and other may hold no instance, so a pattern like "$O.thing" can fail. The driver
    // catches the error and adds its number to told, which makes errors part of what is compared.
    std::string object() { return one_of({"peer", "near", "other", "this"}); }

    std::string call(int depth) {
        // r0 has no earlier routine to call, and below(0) would divide by zero.
        if (!callable_)
            return "a";
        // The empty prefix stands twice, so about two calls in three run on the object itself.
        // With "peer." in front and peer as the last argument, the routine called finds itself as
        // its own peer, and label and peer.label are then one field.
        std::string made = one_of({"", "", "peer."}) + "r" + std::to_string(below(callable_)) + "(";
        // The depth is passed on unchanged here. The recursion still ends, because text() and
        // number() lower it whenever they fill a pattern that can lead back to a call.
        made += text(depth) + ", ";
        made += text(depth) + ", ";
        made += number(depth) + ", ";
        return made + one_of({"peer", "this"}) + ")";
    }

    // In the pattern $T, $N, $C and $O become a text, a number, a call and an object; $V, $S and $H
    // variables.
    std::string fill(std::string_view pattern, int depth) {
        std::string filled;
        for (size_t at = 0; at < pattern.size(); ++at) {
            // A $ takes the next character as its letter, and a letter without a case is copied
            // without its $. $O, $V, $S and $H take no depth, as they expand to plain names.
            switch (pattern[at] == '$' ? pattern[++at] : 0) {
            case 'T': filled += text(depth); break;
            case 'N': filled += number(depth); break;
            case 'C': filled += call(depth); break;
            case 'O': filled += object(); break;
            case 'V': filled += one_of(targets_); break;
            case 'S': filled += one_of(structures_); break;
            // owners starts out empty, so owners[1] and owners[2] may be read before anything has
            // been assigned to them.
            case 'H': filled += one_of({"owner", "owners[1]", "owners[2]", "peer.owner"}); break;
            default: filled += pattern[at];
            }
        }
        return filled;
    }

    std::string text(int depth) {
        // Above depth 0, one text in three is still a plain one, which keeps many expressions
        // short. At depth 0 the test stops before below(3), so no random number is used up.
        if (depth == 0 || below(3) == 0)
            return fill(one_of({"$V", "$V", "a", "\"\"", "\"x\"", "\"a longer text\"", "peer.label"}), 0);
        return fill(one_of({"$T + $T", "$T + $T", "$C", "$C", "Mid($T, $N, 3)", "Upper($T)", "String($N)",
                            "Left($T, 9)"}),
                    depth - 1);
    }

    std::string number(int depth) {
        // These hold no $, so they are returned without a call to fill().
        if (depth == 0)
            return one_of({"n", "count", "2", "pair.size"});
        return fill(one_of({"Len($T)", "Asc($T)", "Pos($T, $T)", "Mod($N + $N, 7)", "Long($T)"}), depth - 1);
    }

    // Many patterns write a variable that the call beside it also changes. In "other.label =
    // dropped($T)" the call clears other, and "made.size = ended($N)" may destroy made. In
    // "sum(list, list[1])" the list goes by value and its element by reference: with {4} the sum
    // must be 4, although list[1] becomes 5.
    std::string statement() {
        // Len($T) + 1 keeps an index at 1 or more even for an empty text. The ClassName tests let
        // thing and loose be assigned only to a variable of the type they hold. Mod($N, 9) can
        // give 0, which is before the first byte of data. boxed keeps lists short: when box.list
        // has five elements, the sixth trips its check and the old box comes back.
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
                            "if count = 11 then label = $O.label",
                            "$S = fresh($T, $N)",
                            "$S = renamed(fresh($T, $N), $V)",
                            "$S.name = $C",
                            "$S.size = edited($S, count, $V)",
                            "count += edited($S, $S.size, $S.name)",
                            "box = boxed(box, $S)",
                            "boxes[1] = boxed(box, $S)",
                            "box = boxes[1]",
                            "thing = $T",
                            "thing = $N",
                            "thing = $O",
                            "thing = $O.thing",
                            "thing = $S",
                            "loose = kept($O.thing)",
                            "loose = thing",
                            "$V = Right(ClassName(thing) + String(loose), 20)",
                            "if ClassName(thing) = \"string\" then $V = thing",
                            "if ClassName(loose) = \"n_mixer\" then near = loose",
                            "if ClassName(thing) = \"s_pair\" then $S = thing",
                            "count += SetByte(data, Mod($N, 9), Byte($N))",
                            "if GetByte(data, Mod($N, 9), one) = 1 then count += one",
                            "$V = last($T, $N)",
                            "made = create n_made",
                            "near = near.other",
                            "near.other = $O",
                            "made.size = ended($N)",
                            "$H = $H",
                            "$H = handed($H, $H.thing)",
                            "$H.thing = create n_made",
                            "$H.pair = $S",
                            "$H.friend = $O",
                            "made = $H.thing",
                            "if IsValid($H.thing) then $H.thing.size += $N"}),
                    2);
    }

    int callable_ = 0;
    // What $V and $S may become in the current routine. class_source must fill both before it
    // calls statement(), since one_of on an empty list would divide by zero.
    std::vector<std::string> targets_, structures_;
};

// A call is unseen only from its second time on, so each is made several times.
constexpr const char* DRIVER = R"(
n_mixer mixer, peer
string told, given = "given"
long round
mixer = create n_mixer
peer = create n_mixer
mixer.data = Blob("bytes")
peer.data = mixer.data
mixer.boxes[1].first.name = "first"
peer.boxes = mixer.boxes
for round = 1 to 4
    try
        told += "|" + String(mixer.r5(given, "b" + String(round), round, peer), "@;null")
        told += "|" + String(mixer.r4(mixer.label, peer.label, round, mixer), "@;null")
        told += "|" + String(peer.r2(mixer.pair.name, given, round, mixer), "@;null")
    catch (runtimeerror failure)
        told += "|" + String(failure.number)
    end try
next
return {told, given, mixer.label, mixer.labels[2], mixer.count, mixer.pair.name, mixer.pair.size, mixer.pairs[1].name, mixer.pairs[2].name, peer.label, peer.count, IsValid(mixer.other), UpperBound(mixer.numbers), peer.pair.size, mixer.data, peer.data, IsNull(mixer.thing), mixer.one, IsValid(mixer.made), mixer.box, peer.boxes[1], mixer.owner, peer.owner})";

// Adds nothing to its base, but gives this suite a name of its own to be instantiated under.
class RandomScripts : public RandomCode {};

TEST_P(RandomScripts, BothCopiesOfTheLoopAgree) {
    const std::string mixer = Author(GetParam()).class_source();
    // The fixed sources are copied into a list because the class made from the seed has to be
    // added to them.
    Sources sources(std::begin(OTHER_SOURCES), std::end(OTHER_SOURCES));
    sources.emplace_back(u"n_mixer.udo", mixer);
    // A failure to compile ends the test here and prints the class, so the driver is not run
    // without it.
    ASSERT_NO_FATAL_FAILURE(compile_scripts({DRIVER}, sources)) << mixer;
    // Two runs that failed alike would compare equal, so the helper also expects the result to
    // begin with "{", as the array that the driver returns does. That array holds the fields of
    // both mixers, which shows side effects that the returned texts alone would miss.
    expect_both_copies_agree(mixer);
}

// Each seed from 0 to 31 is a test of its own, so one that fails can be run again by itself.
INSTANTIATE_TEST_SUITE_P(Seeds, RandomScripts, testing::Range(0u, 32u));

} // namespace
