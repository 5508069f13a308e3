// A page that shows a formatted document, or the beginning of any other file.
global type u_preview from userobject
string text = "Preview"
string picturename = "Preview!"
event resized kxm_size
end type

public subroutine present (string path);
constant long MOST_BYTES = 16000
blob bytes
integer file

if Match(Lower(path), "\.rtf$") or Match(Lower(path), "\.html?$") then
    if rte_text.InsertDocument(path, true) = 1 then return
end if
if FileLength64(path) >= 0 then // Who opens a pipe waits for the program that writes into it.
    file = FileOpen(path, streammode!, read!, shared!)
    FileReadEx(file, bytes, MOST_BYTES)
    FileClose(file)
end if
rte_text.ClearAll()
rte_text.ReplaceText(String(bytes, encodingutf8!))
rte_text.SelectText(1, 1, 0, 0)
end subroutine

event resized;
rte_text.Resize(newwidth, newheight)
end event

type rte_text from richtextedit within u_preview
integer taborder = 10
integer textsize = -9
string facename = "Courier New"
integer undodepth = 0
boolean border = false
boolean displayonly = true
boolean vscrollbar = true
end type

// The text covers the page, so a drop on the tab often lands here.
event dragdrop;
w_explorer.tab_pages.keep_selected_file()
end event
