#pragma once

#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "base/json_scanner.h"
#include "store/text_index.h"

/// The works of the history (`generations` of app-data.json) and their files (`assets`). After a year or two
/// there are tens of thousands of them. So a record stays the text that it is in the file, beside the few
/// fields that lists and look-ups need, and is parsed only by those who want to know more of it.

/// A record of `generations`. Its texts are valid as long as the Works that it is from; one that is missing
/// in the record is empty.
struct Work {
    std::string_view id;
    std::string_view user_id;
    std::string_view time; // `completedAt`, else `submittedAt`, else `createdAt`: what lists are sorted by
    bool is_favorite = false;
    bool is_deleted = false; // `historyDeleted`
    bool is_partial = false; // its `status`: results are missing
    bool names_files = false; // has a `filePath` or `imagePath` somewhere
    std::string_view text;

    Json record() const { return parse_json(text); }
};

/// A record of `assets`, likewise.
struct WorkFile {
    std::string_view id;
    std::string_view work_id; // `generationId`
    std::string_view path; // `filePath`
    bool names_files = false; // has more of them than `path`
    std::string_view text;

    Json record() const { return parse_json(text); }
};

/// The ids of works.
using WorkIds = std::set<std::string, std::less<>>;

/// Both lists in the order of the file. Those who hold them as SharedWorks may read them without the data
/// lock: others see later changes, they do not.
class Works {
public:
    const std::vector<Work>& works() const { return works_; }
    const std::vector<WorkFile>& files() const { return files_; }

    /// The first of that id, also when it was deleted; null when there is none.
    const Work* find(std::string_view id) const;
    const Work* find(std::string_view id, std::string_view user_id) const;
    /// The user's work unless it was deleted.
    const Work* find_live(std::string_view id, std::string_view user_id) const;
    const WorkFile* find_file(std::string_view id) const;
    std::vector<const WorkFile*> files_of(std::string_view work_id) const;
    /// Their records, in an array.
    Json file_records(std::string_view work_id) const;

    /// Replaces the record with the same `id` and `userId`, else adds it at the end.
    void put(const Json& work);
    void add_file(const Json& file);
    /// These take the place of all files of a work.
    void put_files(std::string_view work_id, const Json& files);
    /// With their files.
    void remove(const WorkIds& ids);

    /// Take the place of a list: the scanner passes over the array, whose text `owner` holds.
    void read_works(JsonScanner& scanner, std::shared_ptr<const std::string> owner);
    void read_files(JsonScanner& scanner, std::shared_ptr<const std::string> owner);

    /// What stands between the brackets of an array, in pieces. Neighbours in the text that was read are one
    /// piece, so there are few.
    std::vector<std::string_view> works_text() const;
    std::vector<std::string_view> files_text() const;

private:
    void remove_files(const WorkIds& work_ids);
    std::shared_ptr<const std::string> keep(std::string text);
    std::string_view read_text(std::string_view value);
    std::string_view read_user(std::string_view value);
    Work read_work(JsonScanner& scanner);
    WorkFile read_file(JsonScanner& scanner);

    std::vector<std::shared_ptr<const std::string>> owners_; // of all texts
    std::vector<Work> works_;
    std::vector<WorkFile> files_;
    TextIndex<Work, &Work::id> works_by_id_;
    TextIndex<WorkFile, &WorkFile::id> files_by_id_;
    TextIndex<WorkFile, &WorkFile::work_id> files_by_work_;
};

using SharedWorks = std::shared_ptr<const Works>;
