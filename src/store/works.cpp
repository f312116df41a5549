#include "store/works.h"

#include <algorithm>
#include <span>

namespace {

bool names_file(std::string_view key)
{
    return key == "filePath" || key == "imagePath";
}

/// As scanner.skip_value(). `names_files` becomes true when a file is named somewhere in the value.
std::string_view skip_value(JsonScanner& scanner, bool& names_files)
{
    const char first = scanner.peek();
    const std::size_t begin = scanner.position();
    if (first == '{') {
        scanner.members([&](std::string_view key) {
            names_files |= names_file(key);
            skip_value(scanner, names_files);
        });
    } else if (first == '[') {
        scanner.elements([&] { skip_value(scanner, names_files); });
    } else {
        scanner.skip_value();
    }
    return scanner.passed_since(begin);
}

/// Passes over a record and returns its text. Calls visit(key) for each member, which passes over the value.
template <class Visit>
std::string_view skip_record(JsonScanner& scanner, const Visit& visit)
{
    const bool is_object = scanner.peek() == '{';
    const std::size_t begin = scanner.position();
    if (is_object)
        scanner.members(visit);
    else
        scanner.skip_value();
    return scanner.passed_since(begin);
}

/// Takes rows out of their list. Returns where each of the old rows is now.
template <class Row>
std::vector<std::uint32_t> remove_rows(std::vector<Row>& rows, const std::vector<const Row*>& removed)
{
    std::vector<std::uint32_t> places(rows.size());
    for (const Row* row : removed) places[std::size_t(row - rows.data())] = row_is_gone;
    std::uint32_t next = 0;
    for (std::size_t i = 0; i < rows.size(); ++i) {
        if (places[i] == row_is_gone) continue;
        if (next != i) rows[next] = rows[i];
        places[i] = next++;
    }
    rows.resize(next);
    return places;
}

template <class Row>
std::vector<std::string_view> join(const std::vector<Row>& rows)
{
    std::vector<std::string_view> pieces;
    for (const Row& row : rows) {
        const std::string_view last = pieces.empty() ? std::string_view() : pieces.back();
        if (!pieces.empty() && last.data() + last.size() + 1 == row.text.data()
            && last.data()[last.size()] == ',') {
            pieces.back() = {last.data(), last.size() + 1 + row.text.size()};
            continue;
        }
        if (!pieces.empty()) pieces.push_back(",");
        pieces.push_back(row.text);
    }
    return pieces;
}

}

const Work* Works::find(std::string_view id) const
{
    const auto found = works_by_id_.find(works_, id);
    return found.empty() ? nullptr : found.front();
}

const Work* Works::find(std::string_view id, std::string_view user_id) const
{
    const auto found = works_by_id_.find(works_, id);
    const auto own = std::ranges::find(found, user_id, &Work::user_id);
    return own == found.end() ? nullptr : *own;
}

const Work* Works::find_live(std::string_view id, std::string_view user_id) const
{
    for (const Work* work : works_by_id_.find(works_, id)) {
        if (work->user_id == user_id && !work->is_deleted) return work;
    }
    return nullptr;
}

const WorkFile* Works::find_file(std::string_view id) const
{
    const auto found = files_by_id_.find(files_, id);
    return found.empty() ? nullptr : found.front();
}

std::vector<const WorkFile*> Works::files_of(std::string_view work_id) const
{
    return files_by_work_.find(files_, work_id);
}

Json Works::file_records(std::string_view work_id) const
{
    Json records = Json::array();
    for (const WorkFile* file : files_of(work_id)) records.push_back(file->record());
    return records;
}

void Works::put(const Json& work)
{
    const auto text = keep(json_value_to_string(work));
    JsonScanner scanner(*text);
    const Work read = read_work(scanner);
    if (const Work* const known = find(read.id, read.user_id)) {
        works_[std::size_t(known - works_.data())] = read;
    } else {
        works_.push_back(read);
        works_by_id_.add(works_, works_.size() - 1);
    }
}

void Works::add_file(const Json& file)
{
    const auto text = keep(json_value_to_string(file));
    JsonScanner scanner(*text);
    files_.push_back(read_file(scanner));
    files_by_id_.add(files_, files_.size() - 1);
    files_by_work_.add(files_, files_.size() - 1);
}

void Works::put_files(std::string_view work_id, const Json& files)
{
    remove_files({std::string(work_id)});
    for (const Json& file : files) add_file(file);
}

void Works::remove(const WorkIds& ids)
{
    std::vector<const Work*> works;
    for (const std::string& id : ids)
        std::ranges::copy(works_by_id_.find(works_, id), std::back_inserter(works));
    works_by_id_.move_rows(remove_rows(works_, works));
    remove_files(ids);
}

void Works::remove_files(const WorkIds& work_ids)
{
    std::vector<const WorkFile*> files;
    for (const std::string& id : work_ids) std::ranges::copy(files_of(id), std::back_inserter(files));
    const auto places = remove_rows(files_, files);
    files_by_id_.move_rows(places);
    files_by_work_.move_rows(places);
}

void Works::read_works(JsonScanner& scanner, std::shared_ptr<const std::string> owner)
{
    owners_.push_back(std::move(owner));
    works_.clear();
    scanner.elements([&] { works_.push_back(read_work(scanner)); });
    works_by_id_ = {};
    works_by_id_.add(works_, 0);
}

void Works::read_files(JsonScanner& scanner, std::shared_ptr<const std::string> owner)
{
    owners_.push_back(std::move(owner));
    files_.clear();
    scanner.elements([&] { files_.push_back(read_file(scanner)); });
    files_by_id_ = {};
    files_by_id_.add(files_, 0);
    files_by_work_ = {};
    files_by_work_.add(files_, 0);
}

std::vector<std::string_view> Works::works_text() const
{
    return join(works_);
}

std::vector<std::string_view> Works::files_text() const
{
    return join(files_);
}

std::shared_ptr<const std::string> Works::keep(std::string text)
{
    return owners_.emplace_back(std::make_shared<const std::string>(std::move(text)));
}

/// The text that a value is; one without data for all others.
std::string_view Works::read_text(std::string_view value)
{
    if (!value.starts_with('"')) return {};
    if (value.find('\\') == std::string_view::npos) return value.substr(1, value.size() - 2);
    return *keep(parse_json(value).get<std::string>());
}

/// Nearly all works are of one user: lists compare one text with itself then, not thousands that lie far
/// apart.
std::string_view Works::read_user(std::string_view value)
{
    const std::string_view user = read_text(value);
    return !works_.empty() && works_.back().user_id == user ? works_.back().user_id : user;
}

Work Works::read_work(JsonScanner& scanner)
{
    Work work;
    std::string_view completed, submitted, created;
    work.text = skip_record(scanner, [&](std::string_view key) {
        work.names_files |= names_file(key);
        const std::string_view value = skip_value(scanner, work.names_files);
        if (key == "id")
            work.id = read_text(value);
        else if (key == "userId")
            work.user_id = read_user(value);
        else if (key == "completedAt")
            completed = read_text(value);
        else if (key == "submittedAt")
            submitted = read_text(value);
        else if (key == "createdAt")
            created = read_text(value);
        else if (key == "isFavorite")
            work.is_favorite = value == "true";
        else if (key == "historyDeleted")
            work.is_deleted = value == "true";
        else if (key == "status")
            work.is_partial = value == R"("partial")";
    });
    work.time = completed.data() ? completed : submitted.data() ? submitted : created;
    return work;
}

WorkFile Works::read_file(JsonScanner& scanner)
{
    WorkFile file;
    file.text = skip_record(scanner, [&](std::string_view key) {
        const std::string_view value = skip_value(scanner, file.names_files);
        if (key == "id")
            file.id = read_text(value);
        else if (key == "generationId")
            file.work_id = read_text(value);
        else if (key == "filePath")
            file.path = read_text(value);
        else if (key == "imagePath")
            file.names_files = true;
    });
    return file;
}
