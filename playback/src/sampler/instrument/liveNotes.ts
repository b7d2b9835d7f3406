import { pageLogger } from "@corvane/page/log";
import { type HostSamples, requestsOfLayers } from "../hostSamples/hostSamples.ts";
import { sampleBufferRegistry } from "../hostSamples/sampleBufferRegistry.ts";
import type { NoteLayer } from "./noteLayers.ts";
import { type LiveNote, SamplerVoices } from "./samplerVoices.ts";

type StruckLayers = Omit<LiveNote, "layers"> & { readonly layers: readonly NoteLayer[] };

/** What hands play on one instrument. */
export class LiveNotes {
  readonly voices = new SamplerVoices();
  readonly #hostSamples: HostSamples;
  /** Held keys whose samples are on their way to the host. */
  readonly #waitingNoteIds = new Set<string>();
  #hostGeneration = sampleBufferRegistry.generation;

  constructor(hostSamples: HostSamples) {
    this.#hostSamples = hostSamples;
  }

  start(note: StruckLayers): void {
    this.#followHost();
    const layers = note.layers.map((layer) => ({ ...layer, bufferId: this.#hostSamples.bufferIdOf(layer.file) }));
    if (layers.some(({ bufferId }) => bufferId !== undefined)) this.voices.start({ ...note, layers });
    else if (note.noteId !== undefined) void this.#startWhenRegistered(note, note.noteId);
    else this.voices.countRejected();
  }

  /** The answer is the note that was held. */
  release(key: number, noteId: string): LiveNote | undefined {
    this.#followHost();
    this.#waitingNoteIds.delete(noteId);
    return this.voices.release(key, noteId);
  }

  clear(): void {
    this.#waitingNoteIds.clear();
    this.voices.clear();
  }

  /** Late, but better than never. A key that has gone up by then stays silent. */
  async #startWhenRegistered(note: StruckLayers, noteId: string): Promise<void> {
    if (this.#waitingNoteIds.has(noteId)) return;
    this.#waitingNoteIds.add(noteId);
    try {
      await this.#hostSamples.registerAll(requestsOfLayers(note.layers));
      if (this.#waitingNoteIds.has(noteId)) this.start(note);
    } catch (error) {
      const { instrumentId } = this.#hostSamples;
      pageLogger.error(`[MultisampledInstrument] Failed lazy sidecar monitor note for ${instrumentId}:`, error);
    } finally {
      this.#waitingNoteIds.delete(noteId);
    }
  }

  /** Without its samples, the host has none of the notes either. */
  #followHost() {
    if (this.#hostGeneration === sampleBufferRegistry.generation) return;
    this.#hostGeneration = sampleBufferRegistry.generation;
    this.clear();
  }
}
