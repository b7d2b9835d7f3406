/*
 * Plays one note of a preset on a track kept for auditions, with the track, its patch and its
 * samples made ready first. Each call takes a number from a shared counter and compares it after
 * the waits for that preparation, so an overtaken call ends quietly before it strikes a key. The
 * note goes through the player's monitor notes, and a timer releases it after the promise has
 * resolved.
 */
import { normalizeInstrumentDisplayId } from "@corvane/page/appState";
import {
  copySynthFactoryPresetPatch,
  getSynthFactoryPreset,
  isUserPresetId,
  trackPatchHasEmbeddedSampleRef,
  withEmbeddedSampleOscillatorsDisabled,
} from "@corvane/sound-catalog";
import type { PresetAuditionOptions } from "../../host/transport/playbackControls.ts";
import { AUDITION_TRACK_ID } from "../tracks/engineTrackIds.ts";
import type { MultiTrackPlayer } from "./multiTrackPlayer.ts";

const NOTE = { pitch: 60, velocity: 100, durationMs: 1200 };

/** Counts the auditions: of several at once, only the last is heard. */
let latest = 0;

/** Lets a preset be heard with one note. Fails in words for the user. */
export async function auditionPreset(
  player: MultiTrackPlayer,
  preset: string,
  options: PresetAuditionOptions = {},
): Promise<void> {
  // Counted before anything can fail, so even an audition that throws overtakes the one before it.
  // If call 4 is waiting when call 5 begins, call 4 finds 5 here and returns.
  latest += 1;
  const audition = latest;
  const isOvertaken = () => audition !== latest;
  const presetId = normalizeInstrumentDisplayId(preset);
  const factoryPreset = getSynthFactoryPreset(presetId);
  const userPatch = isUserPresetId(presetId) ? options.synthPatch : undefined;
  if (isUserPresetId(presetId) && !userPatch) {
    throw new Error(`User preset audition unavailable: missing library patch for "${presetId}"`);
  }
  // Decides how a failure is told: a synth preset throws, any other ends without a note.
  const isSynth = Boolean(factoryPreset ?? userPatch);
  const bridge = player.getAudioEngineBridge();
  if (!bridge) {
    if (isSynth) throw new Error(`Preset audition unavailable: runtime bridge missing for "${presetId}"`);
    return;
  }

  const notes = player.monitorNotes;
  // Must come before the preparation: keys still held when an instrument is replaced are struck
  // again with the new one, so the old audition's note would sound in this preset.
  if (player.getTrackState(AUDITION_TRACK_ID)?.presetId !== presetId) notes.release(AUDITION_TRACK_ID);
  const isPrepared = await bridge.prepareAuditionTrack({ player, trackId: AUDITION_TRACK_ID, presetId });
  if (isOvertaken()) return;
  if (!isPrepared) {
    if (isSynth) throw new Error(`Unable to prepare audition for preset "${presetId}"`);
    return;
  }

  if (isSynth) {
    const synthPatch = userPatch
      ? withEmbeddedSampleOscillatorsDisabled(userPatch)
      : copySynthFactoryPresetPatch(presetId);
    player.setTrackInstrumentSource(AUDITION_TRACK_ID, { synthPatch });
    await bridge.awaitSynthPatchesReady([AUDITION_TRACK_ID]);
    if (isOvertaken()) return;
    const isIncomplete = userPatch && trackPatchHasEmbeddedSampleRef(userPatch);
    const missing = isIncomplete ? [] : bridge.getMissingSynthSampleIds(AUDITION_TRACK_ID);
    if (missing.length > 0) throw new Error(`Factory preset audition samples unavailable: ${missing.join(", ")}`);
  }

  // Later spreads win: the caller's values, then the preset's own, then the defaults. Options with
  // only pitch 40 keep the preset's velocity and length.
  const { pitch, velocity, durationMs } = { ...NOTE, ...factoryPreset?.audition, ...definedOf(options) };
  // The note would be over before samples have come that are only loaded now. If they can't be loaded, playing it
  // fails.
  await player
    .getTrackState(AUDITION_TRACK_ID)
    ?.node?.preloadSidecarSampleAssetsForNotes([{ pitch, velocity }])
    .catch(() => {});
  if (isOvertaken()) return;
  // A key that is already held ignores another stroke, so the same pitch has to go up first.
  notes.noteOff(AUDITION_TRACK_ID, pitch);
  await notes.noteOn(AUDITION_TRACK_ID, pitch, velocity);
  const note = notes.getMonitorNote(AUDITION_TRACK_ID, pitch);
  setTimeout(() => {
    // By then the same key may sound for another audition.
    if (notes.getMonitorNote(AUDITION_TRACK_ID, pitch) === note) notes.noteOff(AUDITION_TRACK_ID, pitch);
  }, durationMs);
}

/**
 * Drops only undefined, which would otherwise overwrite a default in the spread; 0 and null stay.
 */
const definedOf = <Options extends object>(options: Options) =>
  Object.fromEntries(Object.entries(options).filter(([, value]) => value !== undefined)) as {
    [Key in keyof Options]?: Exclude<Options[Key], undefined>;
  };
