// Text and files: the commonest words of the UTF-8 file that the command line names, or of a rhyme.
global type words from application
end type

global variables
message message
end variables

on words.create
message = create message
end on

private function string write_rhyme ();
constant string PATH = "rhyme.tmp"
long file

file = FileOpen(PATH, linemode!, write!, lockwrite!, replace!, encodingutf8!)
FileWrite(file, "Rain, rain, go away, come again another day.")
FileWrite(file, "雨 雨 ふれ ふれ, the rain is here to stay; the day is grey.")
FileClose(file)
return PATH
end function

private function boolean read (readonly string path, ref n_tally tally);
string line
long file

if not FileExists(path) then return false
file = FileOpen(path, linemode!, read!, shared!, append!, encodingutf8!)
if file < 0 then return false
do while FileReadEx(file, line) >= 0
    tally.add_line(line)
loop
FileClose(file)
return true
end function

event open;
n_tally tally
string path
long i

path = commandline
if commandline = "" then path = write_rhyme()
if not read(path, tally) then
    print("Can't read " + path)
    message.longparm = 1 // the exit code
end if
if commandline = "" then FileDelete(path)

for i = 1 to Min(5, UpperBound(tally.words))
    print(String(tally.counts[i]) + "~t" + String(tally.counts[i] / tally.total, "0.0%") + "~t" + tally.words[i])
next
end event
