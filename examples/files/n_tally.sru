// How often each word occurs, the commonest first.
global type n_tally from nonvisualobject autoinstantiate
end type

type variables
privatewrite string words[]
privatewrite long counts[], total
end variables

public subroutine add_text (readonly string text);
char letters[]
string word
long i

letters = Lower(text) + " "
for i = 1 to UpperBound(letters)
    if Pos(' ~t~r~n,.;:!?()"', letters[i]) = 0 then
        word += letters[i]
    elseif word <> "" then
        add_word(word)
        word = ""
    end if
next
end subroutine

private subroutine add_word (readonly string word);
long place, count = 1

for place = 1 to UpperBound(words)
    if words[place] = word then
        count += counts[place]
        exit
    end if
next
do while place > 1 // it moves up past the rarer words
    if counts[place - 1] >= count then exit
    words[place] = words[place - 1]
    counts[place] = counts[place - 1]
    place --
loop
words[place] = word
counts[place] = count
total ++
end subroutine
