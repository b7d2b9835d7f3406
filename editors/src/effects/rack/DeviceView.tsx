/*
 * Shows the devices of the selected track, or an empty state when no track is selected. What the
 * rack gets is the stored track overlaid with values that are still being edited, then normalized.
 * Edits leave by two ways: effects through the callback that warns when they were not saved, and
 * the instrument's sound through a function that logs a failure.
 */
import { normalizeInstrumentDisplayId, selectionStore } from "@corvane/page/appState";
import { pageLogger } from "@corvane/page/log";
import { parameterInteractionStore, trackDeviceKind, useProjectTrackIds, useTrack } from "@corvane/page/project/read";
import { DetailEmptyTabState } from "@corvane/page/ui";
import { isAudioTrack, type TrackRecord } from "@corvane/project-ops";
import {
  normalizeInsertOrder,
  normalizeTrackEffects,
  normalizeTrackInstrumentSource,
  type TrackEffectsUpdate,
} from "@corvane/sound-catalog";
import { useCallback, useMemo, useState } from "react";
import { useUnsavedWarning } from "../../automation/index.ts";
import { type ChangeSound, persistDeviceEdit } from "../../instruments/index.ts";
import { applyTrackEffectsEdit } from "../automationBinding/applyTrackEffectsEdit.ts";
import { useDiagnosticsFocus } from "../displays/feed/useDiagnosticsFocus.ts";
import { EffectRack } from "./EffectRack.tsx";

/**
 * The last resort after the ids of the overlay and of the track; the chain uses ||, so an empty id
 * is passed over as well.
 */
const DEFAULT_SOUND = "Sine Wave";

/** The sound of the selected track: its instrument and its effects. */
export function DeviceView() {
  const track = useTrack(selectionStore.use.trackId());
  const hasTracks = useProjectTrackIds().length > 0;
  if (!track) return <DetailEmptyTabState kind="device" hasTracks={hasTracks} />;
  // Nothing that is open or on its way for one track may reach the next.
  return <TrackDevices key={track.id} track={track} />;
}

function TrackDevices({ track }: { readonly track: TrackRecord }) {
  const { id: trackId } = track;
  useDiagnosticsFocus(trackId);
  const overlays = parameterInteractionStore((state) => state.parameterOverlayByTrackId.get(trackId));
  // An edit in progress hides the stored effects as a whole; without one, the track's own count.
  const source = overlays?.effect?.value ?? track.effects;
  const effects = useMemo(() => normalizeTrackEffects(source), [source]);
  // Depends on the order's own array, so an edit that keeps this array leaves the normalized order
  // the same object.
  const insertOrder = useMemo(() => normalizeInsertOrder(source?.insertOrder), [source?.insertOrder]);
  const device = overlays?.device?.value;
  const storedSound = device?.instrumentSource ?? track.instrumentSource;
  const instrumentSource = useMemo(() => normalizeTrackInstrumentSource(storedSound), [storedSound]);
  const warnIfUnsaved = useUnsavedWarning();
  // The warning takes a list of results, and a single edit gives one, so it is wrapped.
  const applyEffects = useCallback(
    (update: TrackEffectsUpdate) => warnIfUnsaved(applyTrackEffectsEdit(trackId, update).then((result) => [result])),
    [trackId, warnIfUnsaved],
  );
  // Made once per mount. The track id held inside stays right because the key above mounts a new
  // component for another track.
  const [edits] = useState(() => ({
    onSoundChange: ((edit, gesture) => {
      // The catch hangs beside the promise that is returned, so the caller still sees the
      // rejection after it was logged.
      const pending = persistDeviceEdit(trackId, edit, gesture);
      pending.catch((error) => pageLogger.error("Failed to persist track sound", error));
      return pending;
    }) satisfies ChangeSound as ChangeSound,
  }));
  return (
    <EffectRack
      trackId={trackId}
      effects={effects}
      insertOrder={insertOrder}
      instrumentSource={instrumentSource}
      applyEffects={applyEffects}
      {...edits}
      selectedPresetId={normalizeInstrumentDisplayId(
        device?.presetId || device?.instrumentId || track.presetId || track.instrumentId || DEFAULT_SOUND,
      )}
      deviceKind={device?.deviceKind ?? trackDeviceKind(track)}
      audioTrack={isAudioTrack(track)}
    />
  );
}
