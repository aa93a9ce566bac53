// The header record of stand-alone streams and the compressed section behind it.
#include "foundation/buffers/section_file.h"
#include "foundation/errors/error_chain.h"
#include "foundation/files/memory_files.h"
#include "foundation/records/record_fields.h"

namespace varnock {

namespace {

struct FileHeader {
    RecordDocument::FileFormat format;
    CipherBlock initialVector = TslvStream::defaultHeaderBytes;
    WORD tail = 1;

    void fields(RecordFields& record) {
        record.int16(format.headerVersion);
        record.int16(format.third);
        record.int16(format.second);
        if (format.headerVersion) record.raw(initialVector.data(), sizeof initialVector);
        record.whileBytesRemain();
        record.int16(tail);
    }
};

}  // namespace

ErrorNumber TslvStream::writeFileHeader() {
    FileHeader header;
    if (document_) {
        header.format = document_->fileFormat();
        header.format.third = RecordDocument::FileFormat{}.third;
        document_->setFileFormat(header.format);
        header.format.headerVersion = document_->writtenHeaderVersion();
    }
    // Creates a new initial vector, which two sections with the same key must never share.
    header.initialVector = headerBytes_ = randomBlock();
    enciphered_ = header.format.headerVersion != 0;
    const RecordKind kind{.tag = headerTag, .version = formatVersion_, .width = LengthWidth::one};
    if (ErrorNumber error = saveRecord(*this, kind, header)) return error;
    return beginCompressedWrite();
}

ErrorNumber TslvStream::readFileHeader() {
    FileHeader header;
    const RecordKind kind{.tag = headerTag, .version = formatVersion_, .width = LengthWidth::one};
    if (ErrorNumber error = loadRecord(*this, kind, header)) return error;
    headerBytes_ = header.initialVector;
    enciphered_ = header.format.headerVersion != 0;
    if (document_) document_->setFileFormat(header.format);
    return beginCompressedRead();
}

ErrorNumber TslvStream::beginCompressedWrite() {
    sectionFile_ = std::make_unique<CZMemoryFile>();
    sectionBuffer_ = std::make_unique<CZFileBuffer>(sectionFile_.get());
    output_ = sectionBuffer_.get();
    section_ = Section::writing;
    return errors::none;
}

ErrorNumber TslvStream::commitCompressed() {
    if (section_ != Section::writing) return errors::none;
    ErrorNumber error = sectionBuffer_->flush();
    if (!error) error = fileBuffer_.flush();
    if (!error) {
        SectionCipher cipher;
        if (enciphered_) cipher = {*document_->sectionKey(), headerBytes_};
        std::uint32_t length;
        error =
            CZZFileBufferCompressor::compress(*sectionFile_, *file_, enciphered_ ? &cipher : nullptr, length);
    }
    endSection();
    DWORD end;
    return error ? error : fileBuffer_.seekToEnd(end);
}

ErrorNumber TslvStream::beginCompressedRead() {
    const CipherBlock* key = enciphered_ && document_ ? document_->sectionKey() : nullptr;
    if (enciphered_ && !key) {
        return setError(errors::accessDenied, 0, u"The file is encrypted, and no key for it is set.");
    }
    SectionCipher cipher;
    if (key) cipher = {*key, headerBytes_};
    sectionFile_ = std::make_unique<CZZFileBufferCompressor>(*file_, getPosition(), key ? &cipher : nullptr);
    sectionBuffer_ = std::make_unique<CZFileBuffer>(sectionFile_.get());
    output_ = sectionBuffer_.get();
    section_ = Section::reading;
    return errors::none;
}

ErrorNumber TslvStream::endCompressedRead() {
    if (section_ == Section::reading) endSection();
    return errors::none;
}

void TslvStream::endSection() noexcept {
    section_ = Section::none;
    output_ = &fileBuffer_;
    sectionBuffer_.reset();
    sectionFile_.reset();
}

}  // namespace varnock
