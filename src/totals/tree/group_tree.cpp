#include "totals/tree/group_tree.h"

#include "rows/buffers/group_names.h"
#include "rows/buffers/record_value_buffer.h"
#include "totals/spill/totaller_errors.h"

namespace varnock {

GroupTree::GroupTree(const DSTotallerInfo& info, bool sortedInput, std::vector<ExternalSummaries> external,
                     GroupIndex& index)
    : info_(info),
      external_(std::move(external)),
      index_(index),
      closeOnChange_(sortedInput && !info.isForGrid() && !info.needsGroupReordering()) {
    std::size_t ordinalSlots = 0;
    for (WORD number = 0; number <= info.getGroupCount(); ++number) {
        Level& level = levels_.emplace_back(Level{info.getLevelInfo(number)});
        for (const DSSubtotalInfo::Percentage& percentage : level.info.percentages) {
            for (WORD inner = percentage.baseLevel + 1; inner <= number; ++inner)
                levels_[inner].waitsForOuterTotal = true;
        }
        const DSGroupSubtotalInfo* group = level.info.group.get();
        if (!group) continue;
        level.keys.emplace(*group, info.getStringCompare());
        level.isHierarchical = group->isHierarchical();
        level.isOthersGroup =
            !level.info.isTotalledHere && number < external_.size() && external_[number].isOthersGroup;
        if (group->usesRecordOrder()) {
            if (!info.isForGrid()) level.ordinalSlot = ordinalSlots++;
        } else if (!sortedInput) {
            level.finder.emplace(*level.keys);
        }
    }
    levels_.front().current = &makeGroup(0);
    levels_.front().groupCount = 1;
    takeExternalSummaries(0, levels_.front().current->summaryValues);
    if (closeOnChange_) index_.levels.front().addBlock(0, 0);
}

// --- Filling

DSSubtotaller& GroupTree::makeGroup(WORD level) {
    std::vector<DSSubtotaller*>& spare = levels_[level].spare;
    DSSubtotaller& group = spare.empty() ? groups_.emplace_back() : *spare.back();
    if (!spare.empty()) spare.pop_back();
    group.numRecords = 0;
    group.summaryValues.bind(levels_[level].info.summaries.get());
    return group;
}

ErrorNumber GroupTree::addRecord(DSRecordValueBuffer& record) {
    const DWORD recordNumber = levels_.front().current->numRecords;
    if (recordNumber + 1 == SpilledLevel::maxRecords) return setError(errors::notSupported);
    bool isNew = recordNumber == 0;
    WORD number = 0;
    for (Level& level : levels_) {
        if (number > 0) {
            if (ErrorNumber error = findGroup(number, record, isNew)) return error;
        }
        DSSubtotaller& group = *level.current;
        if (isNew) {
            group.firstRecordNumber = recordNumber;
            if (ErrorNumber error = startGroup(number, record)) return error;
        } else if (level.isHierarchical && record.getSequenceNumber() < group.more().idRecord) {
            // Takes the IDs of the group and its parent from the record that was read first, whatever the
            // current order of the saved records.
            if (ErrorNumber error = readHierarchyIds(*level.info.group, record, group)) return error;
        }
        if (level.ordinalSlot && *level.ordinalSlot < record.layout().groupOrdinals().size()) {
            record.storeValue(record.layout().groupOrdinals()[*level.ordinalSlot], &group.ordinal);
        }
        if (ErrorNumber error =
                group.summaryValues.addValues(record, level.info.valueSummaryIndexes, isNew)) {
            return error;
        }
        ++group.numRecords;
        ++number;
        if (!group.extras) continue;
        for (const auto& crossTab : group.extras->crossTabs) {
            if (ErrorNumber error = crossTab->addRecord(record)) return error;
        }
    }
    if (closeOnChange_) ++index_.recordCount;
    return errors::none;
}

// Finds the record's group. `isNew` first says whether the parent group is new, and afterwards whether the
// found group is.
ErrorNumber GroupTree::findGroup(WORD number, DSRecordValueBuffer& record, bool& isNew) {
    Level& level = levels_[number];
    DSSubtotaller& parent = *levels_[number - 1u].current;
    GroupKeyView key;
    if (ErrorNumber error = level.keys->read(record, key)) return error;
    bool isRenamed = false;
    if (level.finder) {
        GroupNode& found = level.finder->findOrAdd(parent, key, isRenamed,
                                                   [&]() -> GroupNode& { return makeGroup(number); });
        level.current = static_cast<DSSubtotaller*>(&found);
        isNew = level.current->numRecords == 0;
        return isRenamed ? labelGroup(number, record) : errors::none;
    }

    DSSubtotaller* const last = isNew ? nullptr : parent.children.back();
    level.current = last;
    isNew = !last || !level.keys->continues(*last, key, isRenamed);
    if (!isNew) return isRenamed ? labelGroup(number, record) : errors::none;
    const DWORD ordinal = last ? last->ordinal + 1 : 0;
    if (last && closeOnChange_) {
        if (ErrorNumber error = closeOpenGroups(number)) return error;
    }
    DSSubtotaller& group = makeGroup(number);
    group.parent = &parent;
    group.setKey(key);
    group.ordinal = ordinal;
    parent.children.push_back(&group);
    level.current = &group;
    return errors::none;
}

ErrorNumber GroupTree::startGroup(WORD number, DSRecordValueBuffer& record) {
    Level& level = levels_[number];
    DSSubtotaller& group = *level.current;
    for (const auto& crossTab : level.info.crossTabInfos) {
        if (crossTab->computableFromRecords)
            group.more().crossTabs.push_back(std::make_unique<DSCrossTabTotaller>(*crossTab));
    }
    if (number == 0) return errors::none;
    ++level.groupCount;
    takeExternalSummaries(number, group.summaryValues);
    if (closeOnChange_) {
        index_.levels[number].addBlock(group.firstRecordNumber, group.firstRecordNumber, group.isOthersGroup);
    }
    if (ErrorNumber error = labelGroup(number, record)) return error;
    return level.isHierarchical ? readHierarchyIds(*level.info.group, record, group) : errors::none;
}

// Stores the name and value of a chart's group. The groups of a report are named when they are shown.
ErrorNumber GroupTree::labelGroup(WORD number, DSRecordValueBuffer& record) {
    if (!info_.isForGrid()) return errors::none;
    const Level& level = levels_[number];
    GroupLabel& label = level.current->more().label;
    const ErrorNumber error = getGroupNameText(record, level.info.group->options, label.name);
    return error ? error : readGroupValue(*level.info.group, record, label.value);
}

void GroupTree::takeExternalSummaries(WORD level, DSSummaryValues& values) const {
    if (levels_[level].info.isTotalledHere || level >= external_.size()) return;
    const DSSummaryValues& given = external_[level].values;
    // Compares what the summaries compute, because the parent source may have the same total for another
    // summary field.
    for (WORD i = 0; i < values.size(); ++i) {
        const DSSummaryInfo& wanted = (*values.infos())[i];
        for (WORD k = 0; k < given.size(); ++k) {
            const DSSummaryInfo& there = (*given.infos())[k];
            const void* value = given.getValueSlotAt(k);
            if (!value || there.computation() != wanted.computation() ||
                there.isPercentage() != wanted.isPercentage())
                continue;
            if (wanted.isPercentage() && there.summaryField() != wanted.summaryField()) continue;
            const double number = fieldValueToDouble(there.resultType(), value);
            if (there.resultType() == wanted.resultType()) {
                values.setValue(i, value);
            } else if (wanted.percentageOff) {
                values.setValue(i, &number);
            }
        }
    }
}

// --- Completing groups

ErrorNumber GroupTree::finish() {
    if (closeOnChange_) return closeOpenGroups(0);
    DSSubtotaller& root = *levels_.front().current;
    for (Level& level : levels_) {
        if (!level.finder) continue;
        for (GroupNode* group : level.finder->takeInOrder()) {
            static_cast<DSSubtotaller*>(group->parent)
                ->children.push_back(static_cast<DSSubtotaller*>(group));
        }
        level.finder.reset();
    }
    numberRecords(0, root, 0);
    if (info_.needsGroupReordering()) {
        selectTopGroups(1, root);
        buildHierarchies(1, root);
    }
    if (ErrorNumber error = placeGroups(0, root, 0, nullptr)) return error;
    index_.recordCount = root.numRecords;
    return spillValues(0, root);
}

ErrorNumber GroupTree::closeOpenGroups(WORD outermostLevel) {
    for (WORD number = innermostLevel() + 1; number-- > outermostLevel;) {
        DSSubtotaller* const group = levels_[number].current;
        if (!group) continue;
        feedOuterGroups(number, *group);
        if (ErrorNumber error = makeResults(number, *group, group->firstRecordNumber)) return error;
        if (levels_[number].waitsForOuterTotal) continue;
        if (group->parent) group->parentGroup()->children.pop_back();
        if (ErrorNumber error = spillValues(number, *group)) return error;
    }
    return errors::none;
}

void GroupTree::feedOuterGroups(WORD level, const DSSubtotaller& group) {
    for (const DSSubtotalInfo::Feed& feed : levels_[level].info.feeds) {
        DSSubtotaller* outer = group.parentGroup();
        for (WORD above = level - 1; above > feed.outerLevel; --above) outer = outer->parentGroup();
        outer->summaryValues.mergeSlot(feed.outerSummary, group.summaryValues, feed.summary);
    }
}

ErrorNumber GroupTree::makeResults(WORD level, DSSubtotaller& group, DWORD position) {
    if (ErrorNumber error = group.summaryValues.freeze()) return error;
    if (!group.extras) return errors::none;
    for (const auto& crossTab : std::exchange(group.extras->crossTabs, {})) {
        CountedPtr<DSCrossTabGrid> grid;
        if (ErrorNumber error = crossTab->buildGrid(grid)) return error;
        if (!grid) continue;
        if (ErrorNumber error = index_.grids.addGrid(level, position, group.numRecords, grid)) return error;
    }
    return errors::none;
}

// If an outer group was merged from several, `ranges` collects the records of its innermost groups.
ErrorNumber GroupTree::placeGroups(WORD level, DSSubtotaller& group, DWORD position,
                                   std::vector<TotallerGroup::Range>* ranges) {
    if (ErrorNumber error = makeResults(level, group, position)) return error;
    std::vector<TotallerGroup::Range> own;
    DWORD childPosition = position;
    for (DSSubtotaller* child : group.children) {
        if (ErrorNumber error = placeGroups(level + 1, *child, childPosition, group.isMerged ? &own : ranges))
            return error;
        childPosition += child->numRecords;
    }
    if (level == innermostLevel() && group.isMerged) {
        own = std::move(group.extras->ranges);
    } else if (level == innermostLevel() && ranges) {
        ranges->push_back({group.firstRecordNumber, group.numRecords});
    }

    // Merges adjacent ranges.
    std::ranges::sort(own, {}, &TotallerGroup::Range::firstNumber);
    std::size_t kept = 0;
    for (const TotallerGroup::Range range : own) {
        if (kept > 0 && own[kept - 1].firstNumber + own[kept - 1].count == range.firstNumber) {
            own[kept - 1].count += range.count;
        } else {
            own[kept++] = range;
        }
    }
    own.resize(kept);
    if (ranges) ranges->insert(ranges->end(), own.begin(), own.end());

    SpilledLevel& spilled = index_.levels[level];
    spilled.addBlock(own.empty() ? group.firstRecordNumber : own.front().firstNumber, position,
                     group.isOthersGroup, own);
    if (info_.isForGrid()) index_.labels[level].push_back(std::move(group.more().label));
    if (levels_[level].isHierarchical) spilled.addHierarchyPlace(group.more().hierarchy);
    return errors::none;
}

ErrorNumber GroupTree::spillValues(WORD level, DSSubtotaller& group) {
    for (const DSSubtotalInfo::Percentage& percentage : levels_[level].info.percentages) {
        const DSSubtotaller* whole = &group;
        for (WORD above = level; above > percentage.baseLevel; --above) whole = whole->parentGroup();
        group.summaryValues.computePercentage(percentage.summary, whole->summaryValues,
                                              percentage.baseSummary);
    }
    if (ErrorNumber error = index_.levels[level].addValues(group.summaryValues)) return error;
    for (DSSubtotaller* child : group.children) {
        if (ErrorNumber error = spillValues(level + 1, *child)) return error;
    }
    group.children.clear();
    if (closeOnChange_) levels_[level].spare.push_back(&group);
    return errors::none;
}

}  // namespace varnock
