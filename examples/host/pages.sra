// The host runs this application, and shows its window.
global type pages from application
end type
