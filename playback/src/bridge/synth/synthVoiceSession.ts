/*
 * Starts and ends live synthesizer notes on the engine. A note-on registers a voice under a key
 * and then prepares the patch's samples asynchronously; the start command goes out at the end of
 * that, provided the voice is still registered. The map of voices is therefore both the list of
 * what sounds and the way to cancel: whatever removes an entry also stops a start that still
 * waits. Routing is looked up anew at each step, because a track can be rewired or lose its engine
 * track in between.
 */
import type { AudioEngineCommand, SynthVoiceLayer, VoiceScope } from "@corvane/agent";
import { pageLogger } from "@corvane/page/log";
import { isFiniteNumber, type SynthPatch } from "@corvane/sound-catalog";
import {
  buildSynthVoiceLayer,
  type EngineTrackRouting,
  resolveTrackSynthPatch,
  type SynthSource,
} from "../../plans/index.ts";
import { midiToFrequencyHz } from "../../sampler/index.ts";
import type { BridgeParts } from "../bridgeParts.ts";
import { oscillatorBufferIds } from "./sampleOscillators.ts";

export interface BlockedSynthNote {
  readonly trackId: string;
  readonly missingSampleIds: readonly string[];
  readonly voiceScope: VoiceScope;
}

type Parts = Pick<BridgeParts, "commandBatch" | "options" | "sampleSession" | "state">;

/** Names of a note, by which it can be ended or taken back. */
interface SynthNoteNames {
  readonly noteInstanceId?: string;
  readonly scheduleId?: string;
  readonly scheduleGroupId?: string;
}

interface SynthNote {
  readonly trackId: string;
  readonly pitch: number;
  /** On the page's audio clock; at once without it. */
  readonly timeSeconds?: number;
  readonly names?: SynthNoteNames;
}

interface StartedSynthNote extends SynthNote {
  /** From 0 to 127. */
  readonly velocity: number;
  readonly voiceScope: VoiceScope;
  /** What the engine needs to have before the note. */
  readonly beforeDispatch?: () => Promise<unknown>;
}

interface Voice {
  readonly voiceId: number;
  readonly trackId: string;
  readonly voiceScope: VoiceScope;
  /** The engine has been told to start it. */
  isDispatched: boolean;
}

/** The synthesizers' notes that are played live. Each waits for its patch's samples, unless its key goes up before. */
export class SynthVoiceSession {
  readonly #parts: Parts;
  readonly #voices = new Map<string, Voice>();
  /**
   * Counts up before use, so the first voice gets 1. Clearing the voices doesn't reset it, so a
   * late command for a forgotten voice can't hit a newer one.
   */
  #lastVoiceId = 0;

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  /**
   * Voices that still wait for their samples count too.
   */
  get trackedCount(): number {
    return this.#voices.size;
  }

  hasLiveMonitorInput(): boolean {
    return this.#voices.values().some(({ voiceScope }) => voiceScope === "monitor");
  }

  sendNoteOn(note: StartedSynthNote): void {
    const { trackId, voiceScope } = note;
    const key = voiceKey(note);
    // A repeated note-on is ignored while its key is tracked, so one note-off is enough to end the
    // note.
    if (!this.#routingOf(trackId) || this.#voices.has(key)) return;
    const voice: Voice = { voiceId: ++this.#lastVoiceId, trackId, voiceScope, isDispatched: false };
    // Registered before the preparation begins, so that a note-off arriving during the load finds
    // the voice and can cancel it.
    this.#voices.set(key, voice);
    void this.#start(note, key, voice);
  }

  /** A note that hasn't started yet never will. */
  sendNoteOff(note: SynthNote): void {
    const key = voiceKey(note);
    const voice = this.#voices.get(key);
    // Removed before the checks below: a start that still waits then finds its voice gone and
    // sends nothing.
    this.#voices.delete(key);
    const routing = this.#routingOf(note.trackId);
    if (!voice?.isDispatched || !routing) return;
    this.#parts.commandBatch.send([{ ...noteOff(voice, routing), ...scheduleOf(note) }]);
  }

  releasePlaybackVoices(): void {
    const commands: AudioEngineCommand[] = [];
    for (const [key, voice] of this.#voices) {
      const routing = this.#routingOf(voice.trackId);
      if (voice.voiceScope !== "playback" || !routing?.isSynthetic) continue;
      // Sent even for a voice that is still being prepared; deleting its entry is what keeps that
      // one from starting later.
      commands.push(noteOff(voice, routing));
      this.#voices.delete(key);
    }
    if (commands.length > 0) this.#parts.commandBatch.send(commands);
  }

  /** Forgets the song's voices, which the engine ends by itself. */
  clearPlaybackScope(): void {
    for (const [key, { voiceScope }] of this.#voices) if (voiceScope === "playback") this.#voices.delete(key);
  }

  clearAll(): void {
    // Sends no note-offs. Starts that still wait give up, as their voices are gone.
    this.#voices.clear();
  }

  async #start(note: StartedSynthNote, key: string, voice: Voice): Promise<void> {
    const { commandBatch, options, sampleSession } = this.#parts;
    const { trackId, voiceScope } = note;
    // Compares the voice itself, not just the key: a key released and pressed again during the
    // load has a newer voice in the map, and the older start must not act for it.
    const isAwaited = () => this.#voices.get(key) === voice;
    try {
      const patch = this.#patchOf(trackId);
      await note.beforeDispatch?.();
      await sampleSession.ensureBuffersForPatch(patch);
      // Read after the waits, since the wiring may have changed during them and the layer needs
      // the current engine track number.
      const routing = this.#routingOf(trackId);
      // Has to come before the deletions below, which would otherwise remove a newer voice under
      // the same key.
      if (!isAwaited()) return;
      if (!routing) {
        this.#voices.delete(key);
        return;
      }
      const missingSampleIds = sampleSession.synthSampleBuffers.getMissingSampleIdsFromPatch(patch);
      if (!sampleSession.canDispatchSynthNoteOn(missingSampleIds)) {
        // Frees the key before reporting, so the next press is tried afresh.
        this.#voices.delete(key);
        options.onSynthSampleNoteOnBlocked?.({ trackId, missingSampleIds, voiceScope });
        return;
      }
      // Nothing is awaited between the check above and the send, so a note-off can't slip in
      // between: it either cancels the start or follows it.
      voice.isDispatched = true;
      const layer = this.#buildSynthLayer(note, voice.voiceId, routing);
      commandBatch.send([{ type: "synth_note_on", layer, ...scheduleOf(note) }]);
    } catch (error) {
      // Without this a failed preparation would keep the key occupied, and later note-ons for it
      // would be ignored.
      if (isAwaited() && !voice.isDispatched) this.#voices.delete(key);
      pageLogger.warn("[SynthVoiceSession] Note could not be prepared", { trackId, error });
    }
  }

  #routingOf(trackId: string): EngineTrackRouting | undefined {
    return this.#parts.state.wiredTracks.routingOf(trackId);
  }

  #sourceOf(trackId: string): SynthSource {
    return this.#parts.state.player?.getTrackState(trackId)?.instrumentSource;
  }

  #patchOf(trackId: string): SynthPatch {
    return resolveTrackSynthPatch(this.#routingOf(trackId)?.presetId, this.#sourceOf(trackId));
  }

  /** The track may have got another patch since its key went down: the note sounds as the track does now. */
  #buildSynthLayer(
    { trackId, pitch, velocity, voiceScope }: StartedSynthNote,
    voiceId: number,
    { engineTrackId }: EngineTrackRouting,
  ): SynthVoiceLayer {
    const { sampleSession, state } = this.#parts;
    const patch = this.#patchOf(trackId);
    const { oscA, oscB } = oscillatorBufferIds(patch, (each) =>
      sampleSession.synthSampleBuffers.getBufferIdForReference(each),
    );
    // Velocity is scaled to the range 0 to 1: 127 becomes 1, and 64 about 0.504. Without a level
    // from the instrument source, 0 dB is used.
    return buildSynthVoiceLayer({
      trackId: engineTrackId,
      voiceId,
      voiceScope,
      patch,
      frequencyHz: midiToFrequencyHz(pitch),
      pitchMidi: pitch,
      velocity: velocity / 127,
      pan: 0,
      levelDb: this.#sourceOf(trackId)?.levelDb ?? 0,
      tempoBpm: state.tempoBpm,
      oscABufferId: oscA,
      oscBBufferId: oscB,
    });
  }
}

/**
 * Note-on and note-off must carry the same names to meet. Without names, pitch 60 on track "a"
 * gives "a:live:60", so a track holds one such voice per pitch.
 */
const voiceKey = ({ trackId, pitch, names }: SynthNote): string =>
  names?.noteInstanceId ?? names?.scheduleId ?? `${trackId}:live:${pitch}`;

const noteOff = ({ voiceId, voiceScope }: Voice, { engineTrackId }: EngineTrackRouting) =>
  ({ type: "synth_note_off", trackId: engineTrackId, voiceId, voiceScope }) as const;

/**
 * Absent values are left out instead of being sent as undefined. A time of 0 is finite and
 * therefore stays.
 */
const scheduleOf = ({ timeSeconds, names: { scheduleGroupId, scheduleId } = {} }: SynthNote) => ({
  ...(isFiniteNumber(timeSeconds) && { timeSeconds }),
  ...(scheduleGroupId && { scheduleGroupId }),
  ...(scheduleId && { scheduleId }),
});
