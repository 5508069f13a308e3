global type w_explorer from window
string title = "Explorer"
integer width = 4200
integer height = 2600
end type

type variables
constant uint FILES = 0, FOLDERS = 32784 // What DirList is to list.
constant integer SIZE_COLUMN = 2
integer sorted_by = 1
boolean reversed
end variables

// A hidden list box reads the folder. It shows a folder's name in brackets.
public function integer list (string folder, uint kinds, ref string names[]);
string found[], name
integer index

if not lb_reader.DirList(folder + "/*", kinds) then lb_reader.Reset()
for index = 1 to lb_reader.TotalItems()
    name = lb_reader.Text(index)
    if kinds = FOLDERS then name = Mid(name, 2, Len(name) - 2)
    if name <> ".." then found[UpperBound(found) + 1] = name
next
names = found
return UpperBound(names)
end function

public function long add_folder (long above, string name, string path);
treeviewitem item

item.label = name
item.data = path
item.pictureindex = 1
item.selectedpictureindex = 2
item.children = true // It is found out when the user opens it.
return tv_folders.InsertItemLast(above, item)
end function

public subroutine show_files (string folder);
listviewitem item
string names[], kind
integer index, count

lv_files.DeleteItems()
item.pictureindex = 1
count = list(folder, FILES, names) // In the loop's own line it would be called for every round.
for index = 1 to count
    item.data = folder + "/" + names[index]
    kind = ""
    if Pos(names[index], ".") > 0 then kind = Mid(names[index], LastPos(names[index], ".") + 1)
    item.label = names[index] + "~t" + String(FileLength64(item.data)) + "~t" + kind
    lv_files.AddItem(item)
next
sort_files()
title = "Explorer - " + folder
end subroutine

// Sizes are no texts, and so the view's sort event compares them.
public subroutine sort_files ();
if sorted_by = SIZE_COLUMN then
    lv_files.Sort(userdefinedsort!, sorted_by)
elseif reversed then
    lv_files.Sort(descending!, sorted_by)
else
    lv_files.Sort(ascending!, sorted_by)
end if
end subroutine

event open;
string top
long root

if ChangeDirectory(Message.StringParm) <> 1 then MessageBox("Explorer", "There is no such folder.", exclamation!)
top = GetCurrentDirectory()
root = add_folder(0, top, top)
tv_folders.ExpandItem(root)
tv_folders.SelectItem(root)
end event

event resize;
constant integer GAP = 24
integer across, down

across = newwidth / 4
down = newheight / 2
tv_folders.Move(GAP, GAP)
tv_folders.Resize(across - GAP, newheight - 2 * GAP)
lv_files.Move(across + GAP, GAP)
lv_files.Resize(newwidth - across - 2 * GAP, down - GAP)
tab_pages.Move(across + GAP, down + GAP)
tab_pages.Resize(lv_files.width, newheight - down - 2 * GAP)
end event

type lb_reader from listbox within w_explorer
boolean visible = false
end type

type tv_folders from treeview within w_explorer
integer taborder = 10
string picturename[] = {"Custom039!", "Custom040!"}
grsorttype sorttype = ascending!
boolean hideselection = false
end type

event itempopulate;
treeviewitem item
string names[]
integer index, count

GetItem(handle, item)
count = list(item.data, FOLDERS, names)
for index = 1 to count
    add_folder(handle, names[index], item.data + "/" + names[index])
next
end event

event selectionchanged;
treeviewitem item

if GetItem(newhandle, item) = 1 then show_files(item.data)
end event

type lv_files from listview within w_explorer
integer taborder = 20
listviewview view = listviewreport!
string smallpicturename[] = {"ScriptNo!"}
boolean fullrowselect = true
boolean hideselection = false
boolean dragauto = true
end type

event constructor;
AddColumn("Name", left!, 1400)
AddColumn("Bytes", right!, 500)
AddColumn("Type", left!, 500)
end event

event columnclick;
reversed = column = sorted_by and not reversed
sorted_by = column
sort_files()
end event

event sort;
string first, second

GetItem(index1, column, first)
GetItem(index2, column, second)
if reversed then return Sign(LongLong(second) - LongLong(first))
return Sign(LongLong(first) - LongLong(second))
end event

event itemchanged;
listviewitem item

if not selected or GetItem(index, item) <> 1 then return
tab_pages.preview.present(item.data)
tab_pages.SelectTab(1)
end event

type tab_pages from tab within w_explorer
integer taborder = 30
end type

public subroutine keep_selected_file ();
listviewitem item
u_preview page

if lv_files.GetItem(lv_files.SelectedIndex(), item) <> 1 then return
OpenTab(page, 0)
page.text = item.label
page.picturename = "ScriptNo!"
page.present(item.data)
SelectTab(page)
end subroutine

event dragdrop;
keep_selected_file()
end event

event doubleclicked;
if index <= 1 then return
CloseTab(control[index])
SelectTab(index - 1)
end event

type preview from u_preview within tab_pages
end type
