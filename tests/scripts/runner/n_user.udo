// The user of a case's windows. Each action returns when all that came of it is done, posted calls and
// painting included. Points are pixels in the target's client area, to which its docked toolbars count here.
// The clock moves only by `wait`.
shared variables
korvobject step_objects[]
string step_events[]
long steps_taken
string notes
end variables

global type n_user from nonvisualobject autoinstantiate
end type

type prototypes
subroutine user_settle () library "kxvm126.dll"
subroutine user_wait (ulong ms) library "kxvm126.dll"
subroutine user_meanwhile () library "kxvm126.dll"
subroutine user_press (ulong held, string text) library "kxvm126.dll"
subroutine user_write (string text) library "kxvm126.dll"
subroutine user_move (longptr target, long x, long y) library "kxvm126.dll"
subroutine user_button (boolean secondary, boolean down, boolean again) library "kxvm126.dll"
subroutine user_hold (boolean down) library "kxvm126.dll"
function boolean user_drop_files (string paths) library "kxvm126.dll"
subroutine user_wheel (longptr target, long notches) library "kxvm126.dll"
function long user_width (longptr target) library "kxvm126.dll"
function long user_height (longptr target) library "kxvm126.dll"
function longptr user_focus () library "kxvm126.dll"
function ulong user_style (longptr target, boolean extended) library "kxvm126.dll"
function string user_text (longptr target) library "kxvm126.dll"
function long user_color (longptr target, long x, long y) library "kxvm126.dll"
function ulong user_look (longptr target) library "kxvm126.dll"
subroutine user_set_density (long dots_per_inch) library "kxvm126.dll"
subroutine user_save_picture (longptr target, string name) library "kxvm126.dll"
subroutine user_answer (ulong pressed, string paths, long chosen) library "kxvm126.dll"
function string user_dialogs () library "kxvm126.dll"
end prototypes

type variables
keycode chosen_key // The runner reads it here, since no enumerated value can be passed to it.
constant ulong SHIFT = 1, CTRL = 2, ALT = 4
end variables

public subroutine settle ();
user_settle()
end subroutine

public subroutine wait (long ms);
user_wait(ms)
end subroutine

// Triggers the event when something modal next waits for the user. Steps are taken in their order.
public subroutine meanwhile (korvobject target, string name);
step_objects[UpperBound(step_objects) + 1] = target
step_events[UpperBound(step_events) + 1] = name
user_meanwhile()
end subroutine

public subroutine take_step ();
korvobject target, nothing, no_objects[]
string name, no_names[]
steps_taken++
target = step_objects[steps_taken]
name = step_events[steps_taken]
step_objects[steps_taken] = nothing
if steps_taken = UpperBound(step_objects) then
    step_objects = no_objects
    step_events = no_names
    steps_taken = 0
end if
target.TriggerEvent(name)
end subroutine

// All instances share one log. Reading it empties it.
public subroutine note (string what);
if notes <> "" then notes += " "
notes += what
end subroutine

public function string noted ();
string seen
seen = notes
notes = ""
return seen
end function

public subroutine press (keycode code);
press(code, 0)
end subroutine

public subroutine press (keycode code, ulong held);
press(code, held, "")
end subroutine

// That text is what the user's layout has on the key, if it isn't the American one.
public subroutine press (keycode code, ulong held, string text);
chosen_key = code
user_press(held, text)
end subroutine

public subroutine hold (keycode code, boolean down);
chosen_key = code
user_hold(down)
end subroutine

public subroutine write (string text);
user_write(text)
end subroutine

public subroutine point (graphicobject target, long x, long y);
user_move(Handle(target), x, y)
end subroutine

public subroutine mouse_down ();
user_button(false, true, false)
end subroutine

public subroutine mouse_up ();
user_button(false, false, false)
end subroutine

public subroutine click (graphicobject target, long x, long y);
point(target, x, y)
mouse_down()
mouse_up()
end subroutine

public subroutine click (graphicobject target);
click(target, width_of(target) / 2, height_of(target) / 2)
end subroutine

public subroutine double_click (graphicobject target, long x, long y);
click(target, x, y)
user_button(false, true, true)
mouse_up()
end subroutine

public subroutine right_click (graphicobject target, long x, long y);
point(target, x, y)
user_button(true, true, false)
user_button(true, false, false)
end subroutine

public subroutine wheel (graphicobject target, long notches);
user_wheel(Handle(target), notches)
end subroutine

// Several paths have a bar between them. False when the target doesn't take files.
public function boolean drop_files (graphicobject target, string paths);
point(target, width_of(target) / 2, height_of(target) / 2)
return user_drop_files(paths)
end function

// These two measure the client area.
public function long width_of (graphicobject target);
return user_width(Handle(target))
end function

public function long height_of (graphicobject target);
return user_height(Handle(target))
end function

public function boolean has_focus (graphicobject target);
return user_focus() = Handle(target)
end function

public function ulong style_of (graphicobject target);
return user_style(Handle(target), false)
end function

public function ulong ex_style_of (graphicobject target);
return user_style(Handle(target), true)
end function

public function string text_of (graphicobject target);
return user_text(Handle(target))
end function

public function long color_at (graphicobject target, long x, long y);
return user_color(Handle(target), x, y)
end function

// Targets that look alike give the same number.
public function ulong look_of (graphicobject target);
return user_look(Handle(target))
end function

// From the next window that opens. Places and colours are still told by pixels of 1/96 inch, and looks by dots.
public subroutine set_density (long dots_per_inch);
user_set_density(dots_per_inch)
end subroutine

// Writes NAME.png into the folder that KX_PICTURES names, if it is set.
public subroutine save_picture (graphicobject target, string name);
user_save_picture(Handle(target), name)
end subroutine

// Each answer serves the next box or dialog: 1 OK, 2 Cancel, 3 Abort, 4 Retry, 5 Ignore, 6 Yes, 7 No.
public subroutine answer (ulong pressed);
user_answer(pressed, "", 0)
end subroutine

// Several paths have a bar between them.
public subroutine answer_path (string paths);
user_answer(1, paths, 0)
end subroutine

public subroutine answer_color (long chosen);
user_answer(1, "", chosen)
end subroutine

// Those since the last call, each as "[caption: text]".
public function string dialogs ();
return user_dialogs()
end function
