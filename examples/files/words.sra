// Text and files: the commonest words of the UTF-8 file that the command line names, or of a rhyme.
global type words from application
end type

// The file is read as bytes, since one without a mark at its head would be taken for ANSI text.
private function boolean read (readonly string path, ref n_tally tally);
blob bytes
long file

if not FileExists(path) then return false
file = FileOpen(path, streammode!, read!, shared!)
if file < 0 then return false
FileReadEx(file, bytes)
FileClose(file)
tally.add_text(String(bytes, encodingutf8!))
return true
end function

event open;
n_tally tally
string path
long i

path = commandline
if Left(path, 1) = '"' then path = Mid(path, 2, Len(path) - 2) // a path with a blank arrives in quotes
if path = "" then
    tally.add_text("Rain, rain, go away, come again another day. 雨 雨 ふれ ふれ, the rain is here to stay.")
elseif not read(path, tally) then
    print("Can't read " + path)
    message.longparm = 1 // the exit code
end if

for i = 1 to Min(5, UpperBound(tally.words))
    print(String(tally.counts[i]) + "~t" + String(tally.counts[i] / tally.total, "0.0%") + "~t" + tally.words[i])
next
end event
