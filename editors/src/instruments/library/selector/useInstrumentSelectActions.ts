/*
 * Carries a chosen sound to a track and reports how that ended. A user preset is fetched before
 * the track changes, a synthetic or installed sound is applied at once, and any other sound is
 * applied while its samples download, if need be after a question to the user. Whichever path gets
 * as far as the track goes through one function that calls the owner's callback, tells the user
 * what was lost and turns an exception into a failed outcome. Downloads and loads run beside that
 * and report through the log and the busy ids.
 */
import { instrumentBaseId, normalizeInstrumentDisplayId } from "@corvane/page/appState";
import { holdWindow } from "@corvane/page/desktop";
import { messageOf, pageLogger } from "@corvane/page/log";
import { type HistoryGesture, inHistoryPlace } from "@corvane/page/project/core";
import { sessionStore } from "@corvane/page/session";
import { SKIPPED_QUESTION_KEYS } from "@corvane/page/settings";
import { usePlatformAdapter } from "@corvane/page/ui";
import { instrumentInstallService, instrumentLibrary } from "@corvane/playback/library";
import { type DeviceKind, isSyntheticPresetId, isUserPresetId } from "@corvane/sound-catalog";
import { useState } from "react";
import { beginSoundChoice } from "../../../media/index.ts";
import type { ChosenSound } from "../../device/chosenSound.ts";
import { isQuestionSkipped, skipQuestion } from "../../storedAnswers.ts";
import { confirmInstrumentRemoval } from "../confirmInstrumentRemoval.ts";
import { downloadOrTell } from "../downloadOrTell.ts";
import { removeOrTell } from "../removeOrTell.ts";
import { applyUserPresetToTrack } from "../userPresets/applyUserPresetToTrack.ts";
import { countOwnedBySound, goneWithSoundText } from "./goneWithSound.ts";

/** Ends when the track has the sound. */
export type ChangeInstrument = (choice: ChosenSound, gesture?: HistoryGesture) => Promise<unknown>;

interface InstrumentSelectInput {
  readonly trackId: string;
  readonly onInstrumentChange: ChangeInstrument;
  readonly disabled?: boolean;
  /** Begins every line in the log. */
  readonly logPrefix?: string;
}

/**
 * A choice put on hold. It carries its own continuation, so answering needs nothing but a call to
 * apply.
 */
interface DownloadQuestion {
  readonly presetId: string;
  readonly instrumentId: string;
  readonly displayName: string;
  /** For the track that the sound was chosen for, whichever is shown by now. */
  readonly apply: () => Promise<ChoiceOutcome>;
}

/** "asked": nothing happens before the user has answered. */
export type ChoiceOutcome =
  { readonly status: "applied" | "overtaken" | "asked" } | { readonly status: "failed"; readonly message: string };

const APPLY_FAILED = "Unable to apply the saved preset to this track.";

/** Gives a track the sound that was chosen, and fetches what that needs. */
export function useInstrumentSelectActions(input: InstrumentSelectInput) {
  const { trackId, onInstrumentChange, disabled = false, logPrefix = "[InstrumentSelect]" } = input;
  const { notify } = usePlatformAdapter();
  const [pendingConfirm, setPendingConfirm] = useState<DownloadQuestion | null>(null);
  // Each of these three ids names only the operation of its sort that started last, so an earlier
  // one that is still running no longer shows as busy.
  const [activeInstallId, setActiveInstallId] = useState<string | null>(null);
  const [activeUninstallId, setActiveUninstallId] = useState<string | null>(null);
  const [loadingInstrumentId, setLoadingInstrumentId] = useState<string | null>(null);

  async function selectInstrument(id: string, label: string, deviceKind?: DeviceKind): Promise<ChoiceOutcome> {
    // A disabled selector answers as if another choice had come between, which gives the caller no
    // failure message to show.
    if (disabled) return { status: "overtaken" };
    const presetId = normalizeInstrumentDisplayId(id);
    const instrumentId = instrumentBaseId(presetId);
    // Shown as chosen from now on, while its samples still come into the project.
    if (isUserPresetId(presetId)) {
      const select = (gesture: HistoryGesture) => selectUserPreset(presetId, label, gesture);
      // holdWindow is called right away, while the argument is evaluated. What it returns runs
      // once the selection has ended, whether it succeeded or threw.
      return inHistoryPlace("device", select).finally(holdWindow("edit"));
    }
    // Nothing has to be fetched before the track can change, so the choice is begun and settled in
    // one go. selectUserPreset keeps its choice open across a request instead, and has to ask
    // afterwards whether it still counts.
    const changeAtOnce = (sound: ChosenSound) => {
      beginSoundChoice(trackId).settle();
      return change(sound);
    };
    // Synthetic presets return before any install check, so they never lead to a download or a
    // question. Without a given device kind they count as "synth".
    if (isSyntheticPresetId(presetId)) return changeAtOnce({ presetId, deviceKind: deviceKind ?? "synth" });
    if (instrumentInstallService.isInstalled(instrumentId)) {
      const changed = changeAtOnce({ presetId, deviceKind });
      // Not awaited: the outcome tells about the track, not about the samples. load catches its
      // own errors, so nothing is left unhandled.
      void load(instrumentId);
      return changed;
    }
    // Built here but run either at once or after the user's answer. The closure keeps this call's
    // track, callback and preset, which is why a later answer still reaches the right track.
    const apply = () => {
      // The track has the sound before its samples arrive.
      const changed = changeAtOnce({ presetId, deviceKind });
      void installAndLoad(instrumentId);
      return changed;
    };
    // What waits for its turn comes now, beside the others.
    if (
      instrumentInstallService.isOnItsWay(instrumentId) ||
      isQuestionSkipped(SKIPPED_QUESTION_KEYS.instrumentDownload)
    )
      return apply();
    setPendingConfirm({ presetId, instrumentId, displayName: label, apply });
    return { status: "asked" };
  }

  async function selectUserPreset(presetId: string, label: string, gesture: HistoryGesture): Promise<ChoiceOutcome> {
    // Read before the request, to be compared with the project that is open when the answer
    // arrives.
    const { projectId } = sessionStore.getState();
    const choice = beginSoundChoice(trackId);
    try {
      const result = await applyUserPresetToTrack(presetId, projectId);
      // Must come before the track is changed: a false answer means this choice no longer counts,
      // and the fetched sound is dropped. The user is warned only if the project has changed,
      // since otherwise a newer choice explains itself.
      if (!choice.settle()) {
        // Whoever comes back to the project would hear the sound from before.
        if (sessionStore.getState().projectId !== projectId)
          notify("warn", `“${label}” wasn't given to its track: the project was left before that was done.`);
        return { status: "overtaken" };
      }
      // A result can be ok and still have no value, when the preset holds no patch. That falls
      // through to the failure below, with the general message for the user and "missing patch" in
      // the log.
      if (result.ok && result.value) return await change(result.value, gesture);
      choice.withdraw();
      const reason = result.ok ? "missing patch" : result.message;
      pageLogger.error(`${logPrefix} Failed to apply user preset ${presetId}: ${reason}`);
      return { status: "failed", message: result.ok ? APPLY_FAILED : reason };
    } catch (error) {
      choice.withdraw();
      pageLogger.error(`${logPrefix} Failed to apply user preset ${presetId}:`, error);
      return { status: "failed", message: messageOf(error, APPLY_FAILED) };
    }
  }

  async function change(choice: ChosenSound, gesture?: HistoryGesture): Promise<ChoiceOutcome> {
    // Counted before the change and again after it, as the loss is the difference. With 3 pad
    // samples before and 1 after, the user reads of "your 2 samples".
    const before = countOwnedBySound(trackId);
    try {
      await onInstrumentChange(choice, gesture);
      const gone = goneWithSoundText(before, countOwnedBySound(trackId));
      if (gone) notify("info", gone);
      return { status: "applied" };
    } catch (error) {
      pageLogger.error(`${logPrefix} Failed to change the instrument:`, error);
      return { status: "failed", message: messageOf(error, "Device edit was not saved") };
    }
  }

  async function installAndLoad(instrumentId: string): Promise<void> {
    // install answers false instead of throwing, so a failed download ends here without an attempt
    // to load.
    if (await install(instrumentId)) await load(instrumentId);
  }

  async function install(instrumentId: string): Promise<boolean> {
    setActiveInstallId(instrumentId);
    try {
      await instrumentInstallService.install(instrumentId);
      return true;
    } catch (error) {
      pageLogger.error(`${logPrefix} Failed to install ${instrumentId}:`, error);
      return false;
    } finally {
      // Clears the id only if it is still this one. If A and then B were started, the end of A
      // finds B in the state and leaves it there.
      setActiveInstallId(unless(instrumentId));
    }
  }

  async function load(instrumentId: string): Promise<void> {
    setLoadingInstrumentId(instrumentId);
    try {
      await instrumentLibrary.loadInstrument(instrumentId);
      pageLogger.info(`${logPrefix} Successfully loaded ${instrumentId}`);
    } catch (error) {
      pageLogger.error(`${logPrefix} Failed to load ${instrumentId}:`, error);
    } finally {
      setLoadingInstrumentId(unless(instrumentId));
    }
  }

  async function removeInstrumentDownload(instrumentId: string): Promise<void> {
    if (disabled) return;
    if (!(await confirmInstrumentRemoval(instrumentId))) return;
    setActiveUninstallId(instrumentId);
    await removeOrTell(notify, instrumentId);
    setActiveUninstallId(unless(instrumentId));
  }

  return {
    pendingConfirm,
    activeInstallId,
    activeUninstallId,
    loadingInstrumentId,
    selectInstrument,
    async confirmDownload(isNeverAskedAgain: boolean): Promise<ChoiceOutcome> {
      // Without an open question there is nothing to apply, as after a cancel.
      if (!pendingConfirm) return { status: "overtaken" };
      // Closes the question before the sound is applied. The constant from this render still holds
      // it, so apply can be called below.
      setPendingConfirm(null);
      if (isNeverAskedAgain) skipQuestion(SKIPPED_QUESTION_KEYS.instrumentDownload);
      return pendingConfirm.apply();
    },
    cancelDownloadConfirm: () => setPendingConfirm(null),
    /** The track keeps its sound. */
    async downloadInstrument(id: string, displayName: string): Promise<void> {
      if (disabled) return;
      setActiveInstallId(id);
      // Goes around installAndLoad: the samples are fetched, but neither the track nor the loading
      // state is touched.
      await downloadOrTell(notify, { id, displayName }, { forceDownload: true });
      setActiveInstallId(unless(id));
    },
    removeInstrumentDownload,
    isActionBusy: (id: string) => [activeInstallId, activeUninstallId, loadingInstrumentId].includes(id),
  };
}

/** Another one may be under way by now. */
const unless = (finishedId: string) => (id: string | null) => (id === finishedId ? null : id);
