-- The twins of those in office.cases. Days and times are numbers.

local function class()
    local made = {}
    made.__index = made
    return made
end
local function weekday(day) return day % 7 + 1 end -- The first one was a Monday.

function tickets(n)
    local Ticket, total = class(), 0
    function Ticket:constructor() self.state = "new" end
    function Ticket:is_new() return self.state == "new" end
    for i = 1, n do
        local ticket = setmetatable({}, Ticket)
        ticket:constructor()
        ticket.number = i
        if ticket:is_new() then total = (total + ticket.number) % 1000003 end
        ticket = nil
    end
    return total
end

function opening_hours(n)
    local opens, closes, moment = 8 * 3600 + 1800, 17 * 3600, 0
    local day, inside, total, limit = 60, 0, 0, (60 + 92) * 86400 + 10 * 3600
    for i = 1, n do
        moment = moment + 1850
        if moment > 23 * 3600 then
            moment = 7 * 60
            day = day + 1
        end
        local called = day * 86400 + moment
        if moment >= opens and moment <= closes then
            inside = inside + 1
            total = (total + moment - opens) % 1000003
        end
        if called > limit then
            total = (total + called % 86400 // 3600 * 60 + moment // 60 % 60) % 1000003
        end
    end
    return total + inside
end

function shifts(n)
    local plan, workers, total, turn = {}, {"Ann", "Bob", "Cid", "Dora", "Eve"}, 0, 0
    for pass = 1, n do
        local day, count = 1 + pass, 0
        for i = 1, 30 do
            if weekday(day) ~= 1 then
                count = count + 1
                turn = turn + 1
                plan[count] = {}
                plan[count].day = day
                plan[count].worker = workers[turn % 5 + 1]
                if turn % 2 == 0 then
                    plan[count].start = 6 * 3600
                    plan[count].stop = 14 * 3600 + 1800
                else
                    plan[count].start = 14 * 3600
                    plan[count].stop = 22 * 3600 + 900
                end
            end
            day = day + 1
        end
        for i = 1, count do
            if plan[i].worker == "Cid" then
                local seconds = plan[i].stop - plan[i].start
                if weekday(plan[i].day) == 7 then seconds = seconds * 2 end
                total = (total + seconds) % 1000003
            end
        end
    end
    return total
end

function undo(n)
    local Editor = {}
    Editor.__index = Editor
    function Editor:change(place, length, inserted)
        local text = self.text
        local edit = {place = place, removed = text:sub(place, place + length - 1), inserted = inserted}
        self.text = text:sub(1, place - 1) .. inserted .. text:sub(place + length)
        self.count = self.count + 1
        self.highest = self.count
        self.done[self.count] = edit
    end
    function Editor:undo()
        if self.count == 0 then return false end
        local edit = self.done[self.count]
        self.count = self.count - 1
        self.text = self.text:sub(1, edit.place - 1) .. edit.removed .. self.text:sub(edit.place + #edit.inserted)
        return true
    end
    function Editor:redo()
        if self.count == self.highest then return false end
        self.count = self.count + 1
        local edit = self.done[self.count]
        self.text = self.text:sub(1, edit.place - 1) .. edit.inserted .. self.text:sub(edit.place + #edit.removed)
        return true
    end
    local total = 0
    for pass = 1, n do
        local editor = setmetatable({text = "", done = {}, count = 0, highest = 0}, Editor)
        for i = 1, 10 do editor:change(i * 3 - 2, i % 3, "word ") end
        for i = 1, 5 do editor:undo() end
        while editor:redo() do total = total + 1 end
        total = (total + #editor.text) % 1000003
    end
    return total
end

function patterns(n)
    local codes, valid = {"AB-1234", "ab-1234", "XY-99", "QZ-0001", "QZ-0001x"}, 0
    for i = 1, n do
        if codes[i % 5 + 1]:match("^[A-Z][A-Z]%-[0-9]+$") then valid = valid + 1 end
    end
    return valid
end

function cleanup(n)
    local work, total = {open_files = 0, finished = 0}, 0
    local function write_line(number)
        if number % 5 == 0 then error({code = number}) end
        work.finished = work.finished + 1
    end
    local function write_file(number)
        work.open_files = work.open_files + 1
        local is_done, problem = pcall(function()
            write_line(number)
            write_line(number + 1)
        end)
        work.open_files = work.open_files - 1
        if not is_done then error(problem) end
    end
    for i = 1, n do
        local is_done = pcall(function()
            local is_written, problem = pcall(write_file, i)
            if not is_written then total = (total + problem.code) % 1000003 end
            total = total + 1
        end)
        if not is_done then total = -1 end
    end
    return total + work.open_files + work.finished
end

function complex(n)
    local Complex = class()
    function Complex:times(o)
        return setmetatable({re = self.re * o.re - self.im * o.im, im = self.re * o.im + self.im * o.re}, Complex)
    end
    local a, b = setmetatable({re = 1.0, im = 0.0}, Complex), setmetatable({re = 0.6, im = 0.8}, Complex)
    for i = 1, n do a = a:times(b) end
    return math.tointeger((a.re * 1000 + a.im * 1000 + 5000) // 1)
end

function small_numbers(n)
    local big, total = 0, 0
    for i = 1, n do
        local small = i % 1000
        local word = small * 2
        local one = i % 200
        local price = small / 4
        big = big + word * one
        if price > 100 then total = total + 1 end
        if one > 100 and word < 1000 then total = total + 2 end
    end
    return (total + big % 1000003) % 1000003
end

function mixed(n)
    local function describe(value)
        local kind = math.type(value) or type(value)
        if kind == "integer" then return tostring(value)
        elseif kind == "string" then return "'" .. value .. "'"
        elseif kind == "boolean" then return value and "yes" or "no"
        elseif kind == "float" then return string.format("%.2f", value) end
        return "?"
    end
    local values, total = {12, "text", true, 2.5}, 0
    for i = 1, n do
        values[1] = i
        total = (total + #describe(values[i % 4 + 1])) % 1000003
    end
    return total
end

function scan(n)
    local text, digits, others = "Order 4711: 3 x Chair, 12 x Table; 1 x Sofa.", 0, 0
    for i = 1, n do
        for k = 1, #text do
            local letter = text:sub(k, k)
            if letter >= "0" and letter <= "9" then digits = digits + 1
            elseif letter ~= " " and letter ~= "," and letter ~= ";" and letter ~= ":" then others = others + 1 end
        end
    end
    return (digits + others * 3) % 1000003
end

function bookings(n)
    local all, total = {}, 0
    for i = 1, 20 do
        all[i] = {starts = i * 86400 + 9 * 3600, ends = i * 86400 + 12 * 3600, room = i % 3}
    end
    for i = 1, n do
        local day = i % 25 * 86400
        local wanted = {starts = day + 11 * 3600, ends = day + 13 * 3600, room = i % 3}
        local is_free = true
        for k = 1, #all do
            if all[k].room == wanted.room and all[k].starts < wanted.ends and all[k].ends > wanted.starts then
                is_free = false
                break
            end
        end
        if is_free then total = total + 1 else total = total + 2 end
    end
    return total
end

local function optional_price(number)
    if number % 3 == 0 then return nil end
    return number * 2
end
function optional_prices(n)
    local total, missing = 0, 0
    for i = 1, n do
        local price, text = optional_price(i % 1000)
        if price == nil then
            missing = missing + 1
            text = nil
        else
            total = total + price
            text = "known"
        end
        if text ~= nil and #text > 3 then total = total + 1 end
        if total > 1000000 then total = total - 1000000 end
    end
    return total + missing % 1000
end

local function income_tax(income)
    local limits, rates, tax, lower = {10000, 30000, 60000}, {0, 0.2, 0.3, 0.45}, 0, 0
    for i = 1, #limits do
        if income <= limits[i] then return tax + (income - lower) * rates[i] end
        tax = tax + (limits[i] - lower) * rates[i]
        lower = limits[i]
    end
    return tax + (income - lower) * rates[4]
end
function income_taxes(n)
    local total = 0
    for i = 1, n do
        total = total + income_tax(i * 1237 % 90000)
        if total > 1000000 then total = total - 1000000 end
    end
    return math.floor(total + 0.0001) -- Sums of tenths may lie just below a whole number.
end
