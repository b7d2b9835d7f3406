import type { AudioEngineCommand, SamplerVoiceLayer, VoiceScope } from "@corvane/agent";
import { pageLogger } from "@corvane/page/log";
import type { CommandBatchResult } from "../../host/index.ts";
import { DEFAULT_RELEASE_SECONDS } from "../sound/sampleEnvelope.ts";
import type { NoteLayer } from "./noteLayers.ts";

/** The host's track that plays the instrument, and the road to it. */
export interface SamplerNoteRouting {
  readonly engineTrackId: number;
  readonly commandBatch: (commands: readonly AudioEngineCommand[]) => Promise<CommandBatchResult>;
}

export interface LiveNote {
  readonly key: number;
  /** From 0 to 1. */
  readonly velocity: number;
  /** The player's name for a key that is held; absent for the sound of one that has gone up. */
  readonly noteId?: string;
  /** What isn't at the host yet has no buffer, and stays silent. */
  readonly layers: readonly (NoteLayer & { readonly bufferId: number | undefined })[];
  /** It sounds to its end, whatever happens to the key. */
  readonly isOneShot: boolean;
}

interface Voice extends LiveNote {
  readonly voiceIds: readonly number[];
  readonly scope: VoiceScope;
  readonly engineTrackId: number;
  isReleased: boolean;
  timer?: ReturnType<typeof setTimeout>;
}

/** The instrument's polyphony: a note too many is refused, and for too many files, the oldest voices are stolen. */
const MOST_VOICES = 384;
const MOST_VOICES_ON_A_KEY = 10;
export const LAYERS_PER_VOICE_GROUP = 32;

const RELEASE_SAMPLE_SECONDS = 0.12;
const CUT_SECONDS = 0.02;
/** Voices are counted a little longer than they sound, since the host's clock isn't the page's. */
const MARGIN_SECONDS = 0.03;

const NO_STATS = {
  peakActiveSourceCount: 0,
  peakSelectedLayerCount: 0,
  projectedOverBudgetCount: 0,
  rejectedNoteOnCount: 0,
};

/** The notes that are played live on one instrument. The host makes their sound; here they are counted and ended. */
export class SamplerVoices {
  #routing: SamplerNoteRouting | null = null;
  /** The oldest first. */
  #voices: readonly Voice[] = [];
  #group = 0;
  #stats = NO_STATS;

  get routing(): SamplerNoteRouting | null {
    return this.#routing;
  }

  /** Ends the notes on the former track of the host: they would never hear of their end. */
  setRouting(routing: SamplerNoteRouting | null): void {
    if (routing && routing.engineTrackId !== this.#routing?.engineTrackId) this.clear();
    this.#routing = routing;
  }

  get stats() {
    return { activeVoiceCount: this.#voices.length, activeSourceCount: this.#countSources(), ...this.#stats };
  }

  resetStats(): void {
    this.#stats = NO_STATS;
  }

  countRejected(): void {
    this.#stats = { ...this.#stats, rejectedNoteOnCount: this.#stats.rejectedNoteOnCount + 1 };
  }

  start(note: LiveNote): void {
    const { layers, noteId, isOneShot } = note;
    const routing = this.#routing;
    if (!routing) return;
    if (this.#voices.length >= MOST_VOICES) {
      this.countRejected();
      return;
    }
    const endings = this.#makeRoomFor(note);

    this.#group += 1;
    const first = this.#group * LAYERS_PER_VOICE_GROUP;
    const { engineTrackId } = routing;
    const scope: VoiceScope = noteId === undefined ? "playback" : "monitor";
    const started = layers.flatMap(({ bufferId, sound }, index): SamplerVoiceLayer[] => {
      const place = { trackId: engineTrackId, voiceId: first + index, voiceScope: scope } as const;
      const hold = noteId === undefined && { holdDurationMs: 1000 * RELEASE_SAMPLE_SECONDS };
      return bufferId === undefined ? [] : [{ ...place, bufferId, ...sound, ...hold }];
    });
    const voiceIds = started.map(({ voiceId }) => voiceId);
    const voice: Voice = { ...note, voiceIds, scope, engineTrackId, isReleased: false };
    this.#voices = [...this.#voices, voice];
    this.#stats = {
      ...this.#stats,
      peakActiveSourceCount: Math.max(this.#stats.peakActiveSourceCount, this.#countSources()),
    };
    this.#send([...endings, ...started.map((layer) => ({ type: "note_on", layer }) as const)]);

    const release = Math.max(DEFAULT_RELEASE_SECONDS, ...layers.map(({ sound }) => sound.envelope.releaseMs / 1000));
    if (isOneShot) this.#forgetAfter(voice, Math.max(...layers.map(({ seconds }) => seconds)) + release);
    else if (noteId === undefined) this.#forgetAfter(voice, RELEASE_SAMPLE_SECONDS + release);
  }

  /** A key goes up. The answer is the note that was held with it. */
  release(key: number, noteId: string): LiveNote | undefined {
    const own = this.#voices.filter((voice) => voice.noteId === noteId);
    const voices = (own.length > 0 ? own : this.#voices.filter((voice) => voice.key === key)).filter(
      ({ isReleased }) => !isReleased,
    );
    this.#send(voices.flatMap((voice) => this.#release(voice, DEFAULT_RELEASE_SECONDS)));
    return voices.at(-1);
  }

  clear(): void {
    this.#send(this.#voices.flatMap((voice) => this.#end(voice)));
  }

  /** Voice stealing: ends the notes of the same exclusive classes, and the oldest where there are too many. */
  #makeRoomFor({ key, layers }: LiveNote): AudioEngineCommand[] {
    const { projectedOverBudgetCount, peakSelectedLayerCount } = this.#stats;
    const isOverBudget = this.#countSources() + layers.length > MOST_VOICES;
    this.#stats = {
      ...this.#stats,
      peakSelectedLayerCount: Math.max(peakSelectedLayerCount, layers.length),
      projectedOverBudgetCount: projectedOverBudgetCount + (isOverBudget ? 1 : 0),
    };
    const commands: AudioEngineCommand[] = [];
    while (this.#countSources() + layers.length > MOST_VOICES) commands.push(...this.#end(this.#voices[0]));
    const onKey = this.#voices.filter((voice) => voice.key === key);
    const excess = onKey.slice(0, Math.max(0, onKey.length + 1 - MOST_VOICES_ON_A_KEY));
    commands.push(...excess.flatMap((voice) => this.#end(voice)));
    const classes = exclusiveClassesOf(layers);
    const excluded = this.#voices.filter((voice) => !classes.isDisjointFrom(exclusiveClassesOf(voice.layers)));
    return [...commands, ...excluded.flatMap((voice) => this.#release(voice, CUT_SECONDS))];
  }

  /** Ends the voice, which is counted for as long as its release may still be heard. */
  #release(voice: Voice, seconds: number): AudioEngineCommand[] {
    if (voice.isReleased) return [];
    voice.isReleased = true;
    this.#forgetAfter(voice, seconds);
    const { voiceIds, scope: voiceScope, engineTrackId: trackId } = voice;
    return voiceIds.map((voiceId) => ({ type: "note_off", trackId, voiceId, voiceScope }));
  }

  #end(voice: Voice): AudioEngineCommand[] {
    const commands = this.#release(voice, 0);
    this.#forget(voice);
    return commands;
  }

  #forgetAfter(voice: Voice, seconds: number) {
    clearTimeout(voice.timer);
    voice.timer = setTimeout(() => this.#forget(voice), 1000 * (seconds + MARGIN_SECONDS));
  }

  #forget(voice: Voice) {
    clearTimeout(voice.timer);
    this.#voices = this.#voices.filter((each) => each !== voice);
  }

  #countSources(): number {
    return this.#voices.reduce((sum, { voiceIds }) => sum + voiceIds.length, 0);
  }

  #send(commands: readonly AudioEngineCommand[]) {
    if (commands.length > 0 && this.#routing) void this.#sendAndReport(commands, this.#routing);
  }

  async #sendAndReport(commands: readonly AudioEngineCommand[], { commandBatch }: SamplerNoteRouting) {
    const { ok, error } = await commandBatch(commands);
    if (ok) return;
    const why = error?.message ? `: ${error.message}` : "";
    pageLogger.warn(`[MultisampledInstrument] sidecar command batch failed${why}`);
  }
}

/** A closed hi-hat ends the open one. */
export const exclusiveClassesOf = (layers: readonly NoteLayer[]): ReadonlySet<number> =>
  new Set(layers.flatMap(({ exclusiveClass }) => exclusiveClass ?? []));
