#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/descriptor.h"
#include "library/share.h"

/// A folder of the shared library, opened once. What is reached through it lies where it lay then: when its
/// share goes away, nothing lands in the empty mount point. Names are plain names of entries; links are
/// refused, and files that are no regular ones. Each call is a sign of life of the step that makes it.
/// Everything throws InternalError.
class SharedFolder {
public:
    /// Links may lead to the library itself.
    SharedFolder(const std::filesystem::path& path, std::shared_ptr<Progress> progress);

    /// The same folder for another step.
    SharedFolder with(std::shared_ptr<Progress> progress) const { return {folder_, std::move(progress)}; }

    SharedFolder below(const char* name) const;
    void create_folder(const char* name) const;

    /// Gives an entry the group and the rights of this folder: whoever may work here may work with it,
    /// whatever the umask of its owner. All that is written gets them by itself. Changes nothing of other
    /// users, and nothing where the file system refuses.
    void share(const std::string& name) const;

    std::vector<std::string> names() const;

    /// Nothing when there is no such file.
    std::optional<std::uint64_t> size_of(const std::string& name) const;

    /// For reading. Throws damaged_resource() for what is no regular file.
    Descriptor open_file(const std::string& name) const;

    /// Throws damaged_resource() for a file that is larger, too.
    std::string read(const std::string& name, std::uint64_t max_bytes) const;

    /// Readers see the old or the new content, never a part.
    void write(const std::string& name, std::string_view bytes) const;

    /// The same for a file that may have been removed meanwhile: it stays away, where the file system can
    /// tell.
    void replace(const std::string& name, std::string_view bytes) const;

    /// Never over a file that another machine has put there meanwhile, where the file system can tell.
    void rename(const std::string& from, const std::string& to) const;
    void rename_over(const std::string& from, const std::string& to) const;

    void remove(const std::string& name) const;

    /// Removes what writes of any machine have left behind that were cut off. What has changed within a day
    /// may be under way.
    void remove_leftovers() const;

private:
    SharedFolder(std::shared_ptr<const Descriptor> folder, std::shared_ptr<Progress> progress)
        : folder_(std::move(folder))
        , progress_(std::move(progress))
    {
    }

    /// Writes a file under a name of its own, and lets `place(name)` give it the right one.
    template <class Place>
    void write_and_place(const std::string& name, std::string_view bytes, const Place& place) const;

    std::shared_ptr<const Descriptor> folder_;
    std::shared_ptr<Progress> progress_;
};
