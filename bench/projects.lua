-- The twins of those in projects.cases, with whole cents for decimals.

local Evaluator = {}
Evaluator.__index = Evaluator
function Evaluator:peek()
    while self.source:sub(self.at, self.at) == " " do self.at = self.at + 1 end
    return self.source:sub(self.at, self.at)
end
function Evaluator:number()
    local start = self.at
    while self.at <= #self.source and ("0123456789."):find(self.source:sub(self.at, self.at), 1, true) do
        self.at = self.at + 1
    end
    return tonumber(self.source:sub(start, self.at - 1)) + 0.0
end
function Evaluator:factor()
    local sign = self:peek()
    if sign == "(" then
        self.at = self.at + 1
        local inner = self:sum()
        self:peek()
        self.at = self.at + 1
        return inner
    elseif sign == "-" then
        self.at = self.at + 1
        return -self:factor()
    end
    return self:number()
end
function Evaluator:product()
    local result = self:factor()
    local sign = self:peek()
    while sign == "*" or sign == "/" do
        self.at = self.at + 1
        if sign == "*" then result = result * self:factor() else result = result / self:factor() end
        sign = self:peek()
    end
    return result
end
function Evaluator:sum()
    local result = self:product()
    local sign = self:peek()
    while sign == "+" or sign == "-" do
        self.at = self.at + 1
        if sign == "+" then result = result + self:product() else result = result - self:product() end
        sign = self:peek()
    end
    return result
end
function Evaluator:evaluate(text)
    self.source, self.at = text, 1
    return self:sum()
end
function evaluate(n)
    local formulas = {"1 + 2 * 3", "(4 + 5) * (6 - 2) / 3", "12.5 * 8 - -(3 + 4)", "2 * (3 + (4 - 1) * 2)"}
    local evaluator, total = setmetatable({}, Evaluator), 0.0
    for i = 1, n do total = (total + evaluator:evaluate(formulas[i % 4 + 1])) % 1000003 end
    return math.tointeger(total // 1)
end

local Town = {}
Town.__index = Town
function Town:connect(other, length)
    local count = #self.neighbours + 1
    self.neighbours[count] = other
    self.lengths[count] = length
end
local function nearest(towns)
    local best
    for i = 1, #towns do
        if not towns[i].is_settled and towns[i].distance >= 0 then
            if not best then
                best = towns[i]
            elseif towns[i].distance < best.distance then
                best = towns[i]
            end
        end
    end
    return best
end
function routes(n)
    local towns, total = {}, 0
    for i = 1, 40 do towns[i] = setmetatable({name = "town " .. i, neighbours = {}, lengths = {}}, Town) end
    for i = 1, 40 do
        towns[i]:connect(towns[i % 40 + 1], i * 7 % 13 + 1)
        towns[i]:connect(towns[i * 3 % 40 + 1], i * 5 % 17 + 3)
        towns[i]:connect(towns[i * 11 % 40 + 1], i % 19 + 5)
    end
    for pass = 1, n do
        for i = 1, 40 do
            towns[i].distance = -1
            towns[i].is_settled = false
        end
        towns[pass % 40 + 1].distance = 0
        local here = nearest(towns)
        while here do
            here.is_settled = true
            for i = 1, #here.neighbours do
                local other = here.neighbours[i]
                local way = here.distance + here.lengths[i]
                if other.distance < 0 or way < other.distance then other.distance = way end
            end
            total = (total + here.distance) % 1000003
            here = nearest(towns)
        end
    end
    return total
end

local function neighbours(cells, row, column, size)
    local count = 0
    for i = row - 1, row + 1 do
        for j = column - 1, column + 1 do
            if i >= 1 and i <= size and j >= 1 and j <= size then
                count = count + cells[(i - 1) * size + j]
            end
        end
    end
    return count - cells[(row - 1) * size + column]
end
function life(n)
    local cells, coming, size = {}, {}, 40
    for at = 1, size * size do
        if at * 7 % 5 < 2 then cells[at] = 1 else cells[at] = 0 end
    end
    for generation = 1, n do
        for row = 1, size do
            for column = 1, size do
                local around = neighbours(cells, row, column, size)
                local at = (row - 1) * size + column
                if around == 3 or (around == 2 and cells[at] == 1) then coming[at] = 1 else coming[at] = 0 end
            end
        end
        cells = table.move(coming, 1, #coming, 1, {})
    end
    local alive = 0
    for at = 1, size * size do alive = alive + cells[at] * (at % 10) end
    return alive
end

local Account = {}
Account.__index = Account
function Account:open_for(name) self.owner = name end
function Account:post(day, text, amount)
    local posting = {day = day, text = text, amount = amount}
    self.postings[#self.postings + 1] = posting
    self.balance = self.balance + amount
end
function Account:total_since(day)
    local total = 0
    for i = 1, #self.postings do
        if self.postings[i].day >= day then total = total + self.postings[i].amount end
    end
    return total
end
function Account:current() return self.balance end
function ledger(n)
    local accounts, total = {}, 0
    for pass = 1, n do
        for i = 1, 5 do
            accounts[i] = setmetatable({postings = {}, balance = 0}, Account)
            accounts[i]:open_for("owner " .. i)
        end
        for i = 1, 50 do
            local one = accounts[i % 5 + 1]
            one:post(i, "posting", i * 125)
        end
        for i = 1, 5 do total = total + accounts[i]:current() + accounts[i]:total_since(30) end
    end
    return total // 100 % 1000003
end

local Index = {}
Index.__index = Index
function Index:place_of(text)
    local low, high = 1, #self.words
    while low <= high do
        local middle = (low + high) // 2
        if self.words[middle].text < text then low = middle + 1 else high = middle - 1 end
    end
    return low
end
function Index:add(text)
    local at = self:place_of(text)
    if at <= #self.words and self.words[at].text == text then
        self.words[at].count = self.words[at].count + 1
        return
    end
    for i = #self.words, at, -1 do self.words[i + 1] = self.words[i] end
    self.words[at] = {text = text, count = 1}
end
function Index:weight()
    local total = 0
    for i = 1, #self.words do total = total + self.words[i].count * i end
    return total
end
function words(n)
    local text = "the quick brown fox jumps over the lazy dog while the other dog sleeps and a fox runs home over the hill"
    local total = 0
    for i = 1, n do
        local index, start = setmetatable({words = {}}, Index), 1
        while start <= #text do
            local stop = text:find(" ", start, true) or #text + 1
            local word = text:sub(start, stop - 1):match("^%s*(.-)%s*$"):lower()
            if word ~= "" then index:add(word) end
            start = stop + 1
        end
        total = (total + index:weight()) % 1000003
    end
    return total
end

local Desk = {}
Desk.__index = Desk
function Desk:join_queue(visitor)
    self.last = self.last + 1
    self.waiting[self.last] = visitor
end
function Desk:queue_length() return self.last - self.first + 1 end
function Desk:tick(now)
    if now < self.free_at or self.first > self.last then return end
    self.served = self.waiting[self.first]
    self.first = self.first + 1
    self.waited = self.waited + now - self.served.arrived
    self.free_at = now + self.served.needs
    if self.first > self.last then self.first, self.last = 1, 0 end
end
function counters(n)
    local desks, seed, total = {}, 17, 0
    for i = 1, 3 do desks[i] = setmetatable({waiting = {}, first = 1, last = 0, free_at = 0, waited = 0}, Desk) end
    for now = 1, n do
        seed = (seed * 421 + 1663) % 7875
        if seed % 3 > 0 then
            local visitor = {arrived = 0, needs = 0}
            visitor.arrived = now
            visitor.needs = seed % 5 + 2
            local shortest = desks[1]
            for i = 2, 3 do
                if desks[i]:queue_length() < shortest:queue_length() then shortest = desks[i] end
            end
            shortest:join_queue(visitor)
        end
        for i = 1, 3 do desks[i]:tick(now) end
    end
    for i = 1, 3 do total = total + desks[i].waited end
    return total % 1000003
end

local Machine = {}
Machine.__index = Machine
function Machine:run(codes, operands)
    local values, top = self.values, 0
    for at = 1, #codes do
        local code = codes[at]
        if code == "push" then
            top = top + 1
            values[top] = operands[at]
        elseif code == "add" or code == "sub" or code == "mul" or code == "mod" then
            local b, a = values[top], values[top - 1]
            top = top - 1
            if code == "add" then values[top] = a + b
            elseif code == "sub" then values[top] = a - b
            elseif code == "mul" then values[top] = a * b
            elseif code == "mod" then values[top] = math.fmod(a, b) end
        end
    end
    return values[top]
end
function machine(n)
    local codes = {"push", "push", "mul", "push", "add", "push", "sub", "push", "mod"}
    local runner, operands, total = setmetatable({values = {}}, Machine), {7, 3, 0, 100, 0, 5, 0, 64}, 0
    for i = 1, n do
        operands[1] = i
        total = (total * 3 + runner:run(codes, operands)) % 1000003
    end
    return total
end

function mistakes(n)
    local total = 0
    for i = 1, n do
        local is_done, quotient = pcall(function()
            return 12 // (i % 3)
        end)
        total = is_done and (total + quotient) % 1000003 or total + 1
    end
    return total
end

function sheet(n)
    local cells, sums, total = {}, {}, 0
    for row = 1, 50 do cells[row] = {} end
    for pass = 1, n do
        for row = 1, 50 do
            for column = 1, 12 do cells[row][column] = (row * column + pass) % 97 * 1.5 end
        end
        for column = 1, 12 do
            sums[column] = 0.0
            for row = 1, 50 do sums[column] = sums[column] + cells[row][column] end
        end
        local highest = 0
        for row = 1, 50 do
            for column = 1, 12 do
                local share = math.floor(cells[row][column] / sums[column] * 1000 + 0.5) / 10
                if share > highest then highest = share end
            end
        end
        total = (total + math.tointeger(highest * 10 // 1)) % 1000003
    end
    return total
end

local Listener = {}
Listener.__index = Listener
function Listener:heard(topic, what)
    self.count = self.count + 1
    return self.count
end
function Listener:score() return self.count end
local PriceListener = setmetatable({}, Listener)
PriceListener.__index = PriceListener
function PriceListener:heard(topic, what)
    if topic == "price" then self.last_price = what end
    return Listener.heard(self, topic, what)
end
function PriceListener:score() return self.last_price + self.count end
local NewsListener = setmetatable({}, Listener)
NewsListener.__index = NewsListener
function NewsListener:heard(topic, what)
    if topic == "news" then self.texts[#self.texts + 1] = what end
    return Listener.heard(self, topic, what)
end
function NewsListener:score() return #self.texts * 2 + self.count end
function listeners(n)
    local kinds = {
        function() return setmetatable({count = 0}, Listener) end,
        function() return setmetatable({count = 0, last_price = 0.0}, PriceListener) end,
        function() return setmetatable({count = 0, texts = {}}, NewsListener) end,
    }
    local all, total = {}, 0
    for pass = 1, n do
        for i = 1, 6 do all[i] = kinds[i % 3 + 1]() end
        for i = 1, 6 do
            all[i]:heard("price", 12.5 + pass % 10)
            all[i]:heard("news", "it rains")
        end
        for i = 1, 6 do
            total = (total + all[i]:score()) // 1 % 1000003
            all[i] = nil
        end
    end
    return total
end

local Refusal = {}
local function check_order(n)
    if n % 2 == 0 then error(setmetatable({code = n, message = "refused"}, Refusal)) end
end
function refusals(n)
    local total = 0
    for i = 1, n do
        local is_done, problem = pcall(check_order, i)
        if is_done then total = total + 1
        elseif getmetatable(problem) == Refusal then total = (total + problem.code) % 1000003 end
    end
    return total
end

-- An assignment of the interpreter's copies the structure, one of Lua's only refers to it.
function insertion(n)
    local lines, total = {}, 0
    for i = 1, 20 do lines[i] = {price = 0.0} end
    for pass = 1, n do
        for i = 1, 20 do lines[i].article = "article"; lines[i].quantity = (i * 7919 + pass) % 101 end
        for i = 2, 20 do
            local line, j = lines[i], i - 1
            while j >= 1 do
                if lines[j].quantity <= line.quantity then break end
                lines[j + 1] = lines[j]
                j = j - 1
            end
            lines[j + 1] = line
        end
        total = (total * 31 + lines[1].quantity + lines[20].quantity) % 1000003
    end
    return total
end
