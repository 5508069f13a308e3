-- The twins of those in links.cases.

local Plan = {}
Plan.__index = Plan
function Plan:visit(task)
    if task.state == 2 then return end
    task.state = 1
    task.begins = 0
    for _, needed in ipairs(task.needs) do
        self:visit(needed)
        if needed.begins + needed.days > task.begins then task.begins = needed.begins + needed.days end
    end
    task.state = 2
    self.count = self.count + 1
    self.ordered[self.count] = task
end
function Plan:arrange()
    self.count = 0
    for _, task in ipairs(self.tasks) do task.state = 0 end
    for _, task in ipairs(self.tasks) do self:visit(task) end
    local finish = 0
    for i = 1, self.count do
        local task = self.ordered[i]
        finish = math.max(finish, task.begins + task.days)
    end
    return finish
end
function project_plan(n)
    local plan, total = setmetatable({tasks = {}, ordered = {}, count = 0}, Plan), 0
    local tasks = plan.tasks
    for i = 1, 30 do tasks[i] = {name = "task " .. i, days = i * 7 % 5 + 1, needs = {}, begins = 0, state = 0} end
    for i = 1, 25 do
        table.insert(tasks[i].needs, tasks[i + i % 5 + 1])
        if i % 3 == 0 then table.insert(tasks[i].needs, tasks[30]) end
    end
    for i = 1, n do
        tasks[i % 30 + 1].days = i % 6 + 1
        total = (total + plan:arrange()) % 1000003
    end
    return total
end

local Recent = {}
Recent.__index = Recent
function Recent:unlink(item)
    if item.before then item.before.after = item.after else self.newest = item.after end
    if item.after then item.after.before = item.before else self.oldest = item.before end
end
function Recent:put_first(item)
    item.before = nil
    item.after = self.newest
    if self.newest then self.newest.before = item else self.oldest = item end
    self.newest = item
end
function Recent:find(key)
    local item = self.slots[key]
    if item then
        self.hits = self.hits + 1
        self:unlink(item)
    else
        if self.held == self.limit then
            self.slots[self.oldest.key] = nil
            self:unlink(self.oldest)
            self.held = self.held - 1
        end
        item = {key = key, value = "value " .. key}
        self.slots[key] = item
        self.held = self.held + 1
    end
    self:put_first(item)
    return item.value
end
function recent(n)
    local cache, seed, total = setmetatable({slots = {}, held = 0, limit = 50, hits = 0}, Recent), 7, 0
    for i = 1, n do
        seed = (seed * 1103 + 12345) % 65536
        total = total + #cache:find(seed // 7 % (40 + i % 3 * 30) + 1)
    end
    return total % 1000003 + cache.hits
end

local Bike = {}
Bike.__index = Bike
function Bike:describe() return "bike" end
function Bike:price(days) return days * 12 end
local Boat = {}
Boat.__index = Boat
function Boat:describe() return "boat" end
function Boat:price(days) return self.deposit + days * 80 end
function rentals(n)
    local things = {setmetatable({}, Bike), setmetatable({deposit = 50}, Boat), setmetatable({}, Bike), "deposit"}
    local total = 0
    for i = 1, n do
        local thing = things[i % 4 + 1]
        if type(thing) == "string" then
            total = total + #thing
        else
            total = (total + thing:price(i % 9) + #thing:describe()) % 1000003
        end
    end
    return total
end

local SOUNDS = {}
for digit, letters in ipairs {"BFPV", "CGJKQSXZ", "DT", "L", "MN", "R"} do
    for letter in letters:gmatch(".") do SOUNDS[letter] = tostring(digit) end
end
local function soundex(name)
    name = name:upper()
    local code, last = name:sub(1, 1), ""
    for i = 2, #name do
        local digit = SOUNDS[name:sub(i, i)] or ""
        if digit ~= last and digit ~= "" then code = code .. digit end
        last = digit
        if #code == 4 then break end
    end
    return (code .. "000"):sub(1, 4)
end
function same_sound(n)
    local names, total = {"Robert", "Rupert", "Rubin", "Ashcroft", "Tymczak", "Jansen", "Janssens"}, 0
    for i = 1, n do
        if soundex(names[i % 7 + 1]) == soundex(names[(i + 1) % 7 + 1]) then total = total + 1 end
    end
    return total
end

function packets(n)
    local packet, total = {}, 0
    for i = 1, n do
        for k = 1, 7 do packet[k] = i * k % 256 end
        local sum = 0
        for k = 1, 7 do sum = sum + packet[k] end
        packet[8] = sum % 256
        total = (total + packet[8]) % 1000003
    end
    return total
end
