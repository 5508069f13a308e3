global type n_note from nonvisualobject autoinstantiate
end type
type prototypes
subroutine turn (string name) library "com_hosted.dll" alias for "hosted_switch"
function string journal () library "com_hosted.dll" alias for "hosted_journal"
function long count () library "com_hosted.dll" alias for "hosted_count"
function long drop_sites () library "com_hosted.dll" alias for "hosted_drop_sites"
function long insert_control (longptr anchor) library "com_hosted.dll" alias for "hosted_insert_control"
subroutine store (string path, string entry, blob bytes, ulong size) library "com_hosted.dll" alias for "hosted_store"
end prototypes
public subroutine begin ();
n_user user
turn("")
journal()
user.noted()
end subroutine
public subroutine put (string path, string text);
integer file
file = FileOpen(path, StreamMode!, Write!, LockWrite!, Replace!)
FileWrite(file, Blob(text, EncodingUTF8!))
FileClose(file)
end subroutine
public function blob bytes_of (string path);
integer file
blob bytes
file = FileOpen(path, StreamMode!)
FileReadEx(file, bytes)
FileClose(file)
return bytes
end function
