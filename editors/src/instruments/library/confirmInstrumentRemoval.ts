/*
 * Settles whether an instrument may be removed, but doesn't remove it: the caller has to act on
 * the answer.
 */
import { requestConfirm } from "@corvane/page/ui";
import { instrumentInstallService, tracksUsingInstrument } from "@corvane/playback/library";

/** Asks only where tracks of the open project would lose their sound. */
export async function confirmInstrumentRemoval(instrumentId: string): Promise<boolean> {
  const trackNames = tracksUsingInstrument(instrumentId).join(", ");
  // With no track using it the joined names are "", and the answer is yes without a question.
  if (!trackNames) return true;
  const records = instrumentInstallService.getAllInstallRecords();
  return requestConfirm({
    title: "Remove this instrument?",
    subject: records.find((record) => record.instrumentId === instrumentId)?.displayName ?? instrumentId,
    explanation: ` is used by: ${trackNames}. Tracks will stay pinned until you reinstall.`,
    keepLabel: "Keep instrument",
    loseLabel: "Remove",
  });
}
