/*
 * Shows the sound from the track's parameter overlay while there is one, and else that of the
 * track record. A choice in the selector goes through persistDeviceEdit, and a failure is logged
 * and passed back to the selector.
 */
import { assignedInstrumentDisplayId } from "@corvane/page/appState";
import { pageLogger } from "@corvane/page/log";
import type { HistoryGesture } from "@corvane/page/project/core";
import { parameterInteractionStore, trackDeviceKind } from "@corvane/page/project/read";
import type { TrackRecord } from "@corvane/project-ops";
import { type ChosenSound, InstrumentSelector, persistDeviceEdit } from "../../instruments/index.ts";

/** Names the track's sound, also while that is being changed, and lets another be chosen. */
export function TrackInstrument({ track }: { readonly track: TrackRecord }) {
  const { id: trackId } = track;
  const live = parameterInteractionStore((state) => state.parameterOverlayByTrackId.get(trackId)?.device?.value);
  // Kind, id and label are all read from this one value, so that they can't mix the old sound with
  // the new.
  const sound = live ?? track;
  const deviceKind = trackDeviceKind(sound);

  async function change(choice: ChosenSound, gesture?: HistoryGesture) {
    try {
      // The await is needed: a promise returned without it would reject past the catch, unlogged.
      await persistDeviceEdit(trackId, choice, gesture);
    } catch (error) {
      pageLogger.error("Failed to persist instrument:", error);
      // The selector says so where it was chosen.
      throw error;
    }
  }
  return (
    <InstrumentSelector
      compact
      trackId={trackId}
      trackDeviceKind={deviceKind}
      selectedInstrument={assignedInstrumentDisplayId(sound)}
      selectedLabel={deviceKind === "sampler" ? sound.instrumentSource?.samplerSample?.label : null}
      onInstrumentChange={change}
    />
  );
}
