/*
 * Checks how an in-memory table holds changes back, offers them one by one to OnApplyRecord and
 * then settles, undoes or repeats them according to the answers. Each test starts from the pending
 * changes that the fixture makes, and Apply writes down what the handler was shown. Applying,
 * committing, cancelling and restoring are separate calls, and their order decides what the next
 * Apply still offers.
 */
#include "StoredRows.h"

using namespace rynx;

namespace {

// Of the sorted rows a b c d, a became z by way of y, c is deleted, and e is new.
class CachedUpdates : public testing::Test {
 protected:
  CachedUpdates() {
    data.Events().OnAppend = data.Events().OnUpdate = data.Events().OnDelete = [] { ADD_FAILURE(); };
    data.SetIndexFieldNames("NAME");
    data.SetCachedUpdates(true);
    data.UpdateRecord(1, Record({"y"}));
    data.UpdateRecord(3, Record({"x"}));
    data.DeleteRecord(3);
    data.UpdateRecord(data.AppendRecord(Record({"w"})), Record({"e"}));
    // A row added and deleted before it was applied leaves nothing to apply, so v appears in no
    // result below.
    data.DeleteRecord(data.AppendRecord(Record({"v"})));
    data.UpdateRecord(1, Record({"z"}));
  }

  // Gives these answers, then urApplied. Answers what the handler saw: kind, old and new value, "." for a last item.
  std::string Apply(std::vector<TUpdateRecAction> answers, TUpdateRecKinds kinds = {ukUpdate, ukInsert, ukDelete}) {
    std::string seen;
    size_t next = 0;
    data.Events().OnApplyRecord = [&](TUpdateRecKind kind, TRecordBuffer& now, const TRecordBuffer& old,
                                      bool isLast) {
      EXPECT_TRUE(data.InCacheProcessing());
      seen += "~+-"[static_cast<int>(kind)] + *old.GetField(0) + *now.GetField(0) + (isLast ? ". " : " ");
      return next < answers.size() ? answers[next++] : urApplied;
    };
    data.ApplyUpdates(kinds);
    data.Events().OnApplyRecord = nullptr;
    return seen;
  }

  TMemData data = Letters("abcd");
};

}  // namespace

TEST_F(CachedUpdates, AreShownByTheirStatus) {
  EXPECT_EQ(Shown(data), "bdez");
  EXPECT_FALSE(data.DeleteRecord(3));
  data.SetFilterItemTypes({isUpdated, isDeleted});
  EXPECT_EQ(Shown(data), "cz");
  data.SetRecordNo(2);
  TRecordBuffer old = data.AllocRecBuf();
  EXPECT_TRUE(data.GetOldRecord(old));
  EXPECT_EQ(old.GetField(0), "a");
}

TEST_F(CachedUpdates, AreUndone) {
  std::string log;
  data.Events().OnCacheCanceled = [&] { log += 'C'; };
  data.Events().OnCacheChanged = [&] { log += '.'; };
  data.SetRecordNo(1);
  data.DeleteRecord();
  data.RevertRecord();
  EXPECT_EQ(Shown(data), "[b]dez");
  data.SetToItem(5);
  data.RemoveRecord();
  data.SetToItem(2);
  // Ending cached mode cancels what is pending: z turns back into a and c returns, while e has
  // already been removed.
  data.SetCachedUpdates(false);
  EXPECT_EQ(Shown(data), "a[b]cd");
  EXPECT_EQ(log, "..C..");
  EXPECT_FALSE(data.UpdatesPending());
}

TEST_F(CachedUpdates, AreAppliedInTheOrderOfTheirFirstChange) {
  EXPECT_TRUE(data.HasUpdatedOrDeletedRecords());
  data.UpdateRecord(2, Record({"B"}));
  data.SetRecordNo(2);
  std::string log;
  data.Events().AfterApplyUpdates = [&] { log += "after "; };
  data.Events().OnCacheApplied = [&] { log += Shown(data); };
  // Each kind has its own last item: c is the last delete and b the last update, so both get a
  // dot. Although z came late, a keeps the place of its first change, ahead of c; e is left out
  // because inserts were not asked for.
  EXPECT_EQ(Apply({}, {ukUpdate, ukDelete}), "~az -cc. ~bB. ");
  EXPECT_EQ(log, "after B[d]ez");
  EXPECT_EQ(data.GetUpdateResult(5), urNone);
  EXPECT_TRUE(data.UpdatesPending() && !data.HasUpdatedOrDeletedRecords());
  EXPECT_EQ(Apply({}), "+ee. ");
  data.CommitUpdates();
  data.SetCachedUpdates(false);
  EXPECT_EQ(Shown(data), "B[d]ez");
}

TEST_F(CachedUpdates, KeepTheOldValuesOfWhatWasNotApplied) {
  for (const TUpdateRecAction action : {urFail, urAbort, urSkip}) {
    EXPECT_EQ(Apply({action}, {ukUpdate}), "~az. ");
    EXPECT_EQ(data.GetUpdateResult(1), action);
  }
  // With urSkip, what the handler wrote into the buffer is dropped, so q shows nowhere.
  data.Events().OnApplyRecord = [](auto, TRecordBuffer& now, auto&&...) {
    return now.PutField(0, Text("q")), urSkip;
  };
  data.ApplyUpdates({ukUpdate});
  EXPECT_EQ(Shown(data), "bdez");
  // Here a fails while c and e are applied. The commit makes these two final, and cancelling
  // afterwards only turns z back into a.
  Apply({urFail});
  data.CommitUpdates();
  EXPECT_FALSE(data.GetRecord(3));
  data.CancelUpdates();
  EXPECT_EQ(Shown(data), "abde");
}

TEST_F(CachedUpdates, ThatAreSuspendedEndAsTheNextOneDoes) {
  // The answers for a and c wait for that of e, which is urRetry, so all three are offered again.
  // Then c's urApplied also settles a, and e alone fails and remains.
  EXPECT_EQ(Apply({urSuspended, urSuspended, urRetry, urSuspended, urApplied, urFail}),
            "~az. -cc. +ee. ~az. -cc. +ee. ");
  EXPECT_EQ(data.GetUpdateResult(1), urApplied);
  EXPECT_EQ(Apply({}), "+ee. ");
}

TEST_F(CachedUpdates, ArePendingAgainAfterAFailedTransaction) {
  Apply({});
  data.UpdateRecord(1, Record({"q"}));
  // After the first apply the old value is z; restoring brings back a, the value from before
  // either apply.
  EXPECT_EQ(Apply({}), "~zq. ");
  data.RestoreUpdates();
  EXPECT_EQ(Apply({}), "~aq. -cc. +ee. ");
  data.UpdateRecord(5, Record({"f"}));  // the server has it now
  EXPECT_EQ(Apply({}), "~ef. ");
}

TEST_F(CachedUpdates, ThatInsertedARowDoSoAgainAfterAFailedTransaction) {
  const TItem dropped = data.AppendRecord(Record({"g"}));
  Apply({}, {ukInsert});
  data.UpdateRecord(5, Record({"f"}));
  data.DeleteRecord(dropped);
  // Both inserts were applied, so e now comes as an update and g as a delete. After the restore
  // neither insert counts: e comes as an insert of f, and g is gone altogether.
  EXPECT_EQ(Apply({}), "~az -cc ~ef. -gg. ");
  data.RestoreUpdates();
  EXPECT_EQ(Apply({}), "~az. -cc. +ff. ");
  data.CommitUpdates();
  EXPECT_EQ(Shown(data), "bdfz");
}

TEST_F(CachedUpdates, SurviveWhatTheHandlerDoes) {
  data.Events().OnApplyRecord = [&](TUpdateRecKind kind, TRecordBuffer& now, const TRecordBuffer&, bool) {
    if (kind == ukInsert) throw kelvorn::Exception("refused");
    kind == ukDelete ? data.RemoveRecord() : now.PutField(0, Text("A"));
    return urApplied;
  };
  // Two changes have gone through by the time e throws; e is left with urFail as the current row,
  // and the processing state is cleared.
  EXPECT_EQ(MessageOf([&] { data.CommitUpdates(); }), "refused");
  EXPECT_EQ(Shown(data), "Abd[e]");
  EXPECT_EQ(data.GetUpdateResult(data.CurrentItem()), urFail);
  EXPECT_FALSE(data.InCacheProcessing());

  data.Events().OnApplyRecord = [&](auto&&...) { return data.Close(), urApplied; };
  data.CommitUpdates();
  EXPECT_EQ(Shown(data), "");
}

TEST_F(CachedUpdates, LeaveOutLocalChangesAndRefreshedRows) {
  data.SetToItem(1);
  data.RefreshRecord(Buffer(data, {"r"}));
  data.SetLocalUpdate(true);
  data.DeleteRecord(2);
  data.UpdateRecord(4, Record({"D"}));
  data.AppendRecord(Record({"l"}));
  // Neither the rows changed under SetLocalUpdate nor the refreshed r are pending, so cancelling
  // returns c and drops e but leaves them alone.
  data.CancelUpdates();
  EXPECT_EQ(Shown(data), "cDl[r]");
}
