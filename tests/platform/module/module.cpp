// A module as scripts name one: "platform_module.dll".

extern "C" [[gnu::visibility("default")]] int module_answer() {
    return 42;
}
