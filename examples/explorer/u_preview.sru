// A page that shows the beginning of a file.
global type u_preview from userobject
string text = "Preview"
string picturename = "Preview!"
event resized kxm_size
end type

public subroutine present (string path);
constant long MOST_BYTES = 16000
blob bytes
integer file

file = FileOpen(path, streammode!, read!, shared!)
FileReadEx(file, bytes, MOST_BYTES)
FileClose(file)
mle_text.text = String(bytes, encodingutf8!)
end subroutine

event resized;
mle_text.Resize(newwidth, newheight)
end event

type mle_text from multilineedit within u_preview
integer taborder = 10
integer textsize = -9
fontpitch fontpitch = fixed!
boolean border = false
boolean displayonly = true
boolean vscrollbar = true
end type

// The text covers the page, so a drop on the tab often lands here.
event dragdrop;
w_explorer.tab_pages.keep_selected_file()
end event
