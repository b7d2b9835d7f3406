/*
 * Runs the recoveries of a project one after another: kept MIDI takes, then automation, then audio
 * takes if the desktop bridge offers them. Each goes through `attempt`, which turns a failure into
 * a log entry and a notice, so that the next still gets its turn. Another project can be opened
 * during any wait, so the loops ask again before each take.
 */
import { getAppView } from "@corvane/page/appState";
import { desktopBridge } from "@corvane/page/desktop";
import { messageOf, pageLogger } from "@corvane/page/log";
import { recoverAutomation } from "../automation/recording/transportRecorder.ts";
import { commitAudioTake } from "./audio/commitAudioTake.ts";
import { readTakeLine } from "./audio/keptTakeLine.ts";
import type { Notify } from "./notify.ts";
import { commitKeptMidiTake } from "./takes/commitMidiTake.ts";
import { listKeptMidiTakes } from "./takes/keptMidiTakes.ts";

/** Brings the takes into a project that has just been opened which a page, a window or the audio host left behind. */
export async function recoverTakes(projectId: string, notify: Notify): Promise<void> {
  const isOpen = () => getAppView().projectId === projectId;
  // `commitKeptMidiTake` gives null when no note of the take is missing from the project, so there
  // is no track to name.
  const tell = (trackId: string | null) => {
    const track = getAppView().entities.tracks.get(trackId ?? "");
    if (track) notify("info", `A take that hadn't been saved is back on the track "${track.name}".`);
  };
  for (const take of listKeptMidiTakes(projectId)) {
    // This also skips automation and audio. MIDI takes not reached yet stay kept for the next
    // opening.
    if (!isOpen()) return;
    await attempt(async () => tell(await commitKeptMidiTake(take, notify)), notify);
  }
  await attempt(async () => {
    const lanes = await recoverAutomation(projectId);
    if (lanes.length > 0) notify("info", "Recorded automation that hadn't been saved is back in its lane.");
  }, notify);
  const audioRecording = desktopBridge()?.audioRecording;
  if (!audioRecording) return;
  await attempt(async () => {
    const answer = await audioRecording.recoverTakes({ projectId });
    if (!answer.ok) throw new Error(answer.error);
    for (const take of answer.takes) {
      if (!isOpen()) return;
      if (take.ok) {
        const named = { ...take, clipName: take.importResult.clipName, isLeftBehind: true };
        // Without an `attempt` of its own, one failing take would end the loop for those after it.
        // Fields from `readTakeLine` win over those in `named`.
        await attempt(async () => tell(await commitAudioTake({ ...named, ...readTakeLine(named) }, notify)), notify);
      } else notify("error", take.error);
    }
  }, notify);
}

async function attempt(recover: () => Promise<void>, notify: Notify): Promise<void> {
  try {
    await recover();
  } catch (error) {
    pageLogger.error("[recording] A take that was left behind couldn't be saved", error);
    notify("error", messageOf(error, "A take that hadn't been saved couldn't be brought back."));
  }
}
