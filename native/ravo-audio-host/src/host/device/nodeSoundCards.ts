import type { SoundRing } from "../live/soundRing.ts";
import { listCardThreads, makeSoundThreads, putLast, setRealTime } from "../threads/threadPriority.ts";
import type { InputChange, InputStarted, ProcessorOptions } from "./cardProcessor.ts";
import { type InputCard, openFresh } from "./freshInput.ts";
import type { CardInfo, CardKind, CardRequest, OpenCard, OpenInput, SoundCards } from "./soundCards.ts";

/** What is used of the library, which has the interface of a page's. */
interface AudioLibrary {
  AudioContext: new (options: { sampleRate?: number; latencyHint?: number; sinkId?: SinkId }) => AudioContext;
  AudioWorkletNode: new (context: AudioContext, name: string, options: object) => AudioWorkletNode;
  mediaDevices: {
    enumerateDevices(): Promise<{ deviceId: string; label: string; kind: "audioinput" | "audiooutput" }[]>;
    getUserMedia(wanted: { audio: InputRequest }): Promise<unknown>;
  };
}

interface InputRequest {
  /** The system's own choice when absent. */
  deviceId?: string;
  sampleRate: number;
  /** In seconds, as for the output. */
  latency: number;
}

type SinkId = string | { type: "none" };

interface AudioNode {
  connect(node: AudioNode, output?: number, input?: number): void;
  disconnect(): void;
}

interface AudioContext {
  readonly sampleRate: number;
  readonly playbackStats: { readonly averageLatency: number };
  readonly destination: AudioNode & { maxChannelCount: number };
  readonly audioWorklet: { addModule(url: string): Promise<void> };
  createMediaStreamSource(stream: unknown): AudioNode;
  close(): Promise<void>;
}

interface AudioWorkletNode extends AudioNode {
  readonly port: {
    postMessage(change: InputChange): void;
    once(event: "message", listener: (started: InputStarted) => void): void;
  };
}

interface ListedCard extends CardInfo {
  /** The library's. */
  deviceId: string;
}

/** Not written where it is imported: the package's own types would bring those of a page into the whole project. */
const LIBRARY: string = "node-web-audio-api";
const loadLibrary = (): Promise<AudioLibrary> => import(LIBRARY);

/** What the library works with at a time. */
const BLOCK_FRAMES = 128;

/**
 * The library has room for three buffers of an input, and loses what finds none: with the shortest ones, a part of what the
 * output takes at once.
 */
const MIN_INPUT_FRAMES = 512;

/** A card that hasn't closed by then is gone, and never will. */
const LOST_CARD_MS = 1000;

/** A microphone that gives nothing for so long gives nothing at all. */
const INPUT_TIMEOUT_MS = 3000;

export const nodeSoundCards: SoundCards = {
  async list() {
    return (await listCards()).map(({ id, kind }) => ({ id, kind }));
  },

  async open({ id, ...request }, ring) {
    const card = id === undefined ? undefined : await findCard("output", id);
    return openCard(card?.deviceId ?? "", request, ring);
  },
};

/** Of the library's kind. Without a sink, the sound is taken in bursts and heard by nobody. */
export async function openCard(
  sinkId: SinkId,
  { sampleRate, bufferFrames, isMuted = false }: Omit<CardRequest, "id">,
  ring: SoundRing,
): Promise<OpenCard> {
  const { AudioContext, AudioWorkletNode } = await loadLibrary();
  // The buffer is named by its length in time, for which the library takes the next power of two.
  const latencyHint = (bufferFrames - 1) / (sampleRate ?? 48_000);
  const context = makeSoundThreads(() => new AudioContext({ sampleRate, latencyHint, sinkId }));
  try {
    await context.audioWorklet.addModule(processorUrl());
    const processorOptions: ProcessorOptions = { ring, bufferFrames, isMuted };
    const node = new AudioWorkletNode(context, "card", {
      numberOfInputs: 2,
      outputChannelCount: [2],
      processorOptions,
    });
    node.connect(context.destination);
    return {
      sampleRate: context.sampleRate,
      channels: Math.min(2, context.destination.maxChannelCount),
      get latencySeconds() {
        // What it says of a moment goes up and down by half a buffer.
        return context.playbackStats.averageLatency;
      },
      openInput: (id, inputRing) => openInput({ context, node, bufferFrames }, id, inputRing),
      close: () => closeCard(context),
    };
  } catch (error) {
    await context.close();
    throw error;
  }
}

async function closeCard(context: AudioContext): Promise<void> {
  const threads = listCardThreads();
  // Those of a lost card are busy all the time, and would let nobody else use their cores.
  for (const thread of threads) setRealTime(null, thread);
  const timer = setTimeout(putLast, LOST_CARD_MS, threads);
  await context.close();
  clearTimeout(timer);
}

/** The library can't load a module from a path on every system, but from a URL that holds its text. */
function processorUrl(): string {
  const module = new URL("./cardProcessor.ts", import.meta.url).href;
  return URL.createObjectURL(new Blob([`import ${JSON.stringify(module)};`]));
}

async function openInput(
  { context, node, bufferFrames }: { context: AudioContext; node: AudioWorkletNode; bufferFrames: number },
  id: string | undefined,
  ring: SoundRing,
): Promise<OpenInput> {
  const { deviceId, id: name } = await findCard("input", id);
  const { mediaDevices } = await loadLibrary();
  // On Linux the library ends the whole program when the system's default doesn't work.
  const isDefault = id === undefined && process.platform !== "linux";
  const { sampleRate } = context;
  const inputFrames = Math.max(MIN_INPUT_FRAMES, 2 * bufferFrames) * (sampleRate > 48_000 ? 2 : 1);
  // Sound of another rate would be converted piece by piece.
  const audio = { ...(!isDefault && { deviceId }), sampleRate, latency: (inputFrames - 1) / sampleRate };
  const tell = (change: InputChange) => node.port.postMessage(change);
  const card: InputCard = {
    async connect(place) {
      const stream = await makeSoundThreads(() => mediaDevices.getUserMedia({ audio }));
      const source = context.createMediaStreamSource(stream);
      source.connect(node, 0, place);
      return source;
    },
    tell,
    canShare: canShare(name),
    inputFrames,
  };
  const end = await openFresh(ring, card);
  const close = () => {
    tell({ ring: null });
    end();
  };
  const started = Promise.withResolvers<InputStarted>();
  node.port.once("message", started.resolve);
  tell({ ring });
  const timer = setTimeout(() => started.reject(new Error("The audio input gives no sound.")), INPUT_TIMEOUT_MS);
  try {
    // A buffer has to be full before any of it comes, and then waits for the output to ask.
    const latencySeconds = (inputFrames + BLOCK_FRAMES) / sampleRate;
    return { ...(await started.promise), latencySeconds, close };
  } catch (error) {
    close();
    throw error;
  } finally {
    clearTimeout(timer);
  }
}

/**
 * Whether a microphone can be opened again while it is open. On Linux only a sound server lets it, and the library ends the
 * whole program where it can't.
 */
function canShare(name: string): boolean {
  return process.platform !== "linux" || /pulseaudio|pipewire/i.test(name);
}

/** Without an id, the one that the system calls its default, or else the first. */
async function findCard(kind: CardKind, id: string | undefined): Promise<ListedCard> {
  const cards = (await listCards()).filter((card) => card.kind === kind);
  const isWanted = (card: ListedCard) => (id === undefined ? /default/i.test(card.id) : card.id === id);
  const card = cards.find(isWanted) ?? (id === undefined ? cards[0] : undefined);
  if (card) return card;
  throw new Error(id === undefined ? `There is no audio ${kind}.` : `The audio ${kind} "${id}" is not there.`);
}

async function listCards(): Promise<ListedCard[]> {
  const { mediaDevices } = await loadLibrary();
  const cards: ListedCard[] = [];
  for (const { deviceId, label, kind: libraryKind } of await mediaDevices.enumerateDevices()) {
    const kind = libraryKind === "audioinput" ? "input" : "output";
    const name = nameOf(label, kind);
    if (name === undefined) continue;
    const twins = cards.filter((card) => card.kind === kind && card.id.replace(/ \(\d+\)$/, "") === name).length;
    cards.push({ id: twins > 0 ? `${name} (${twins + 1})` : name, kind, deviceId });
  }
  return cards;
}

/** Undefined for what is no device. */
function nameOf(label: string, kind: CardKind): string | undefined {
  // Linux lists a place where sound vanishes. It takes any amount at once, and so has no time of its own.
  if (label.startsWith("Discard all samples")) return undefined;
  // JACK names its ports by the process, and lists both under each kind.
  const port = /^cpal_client_\d+_(in|out)(-\d+)?$/.exec(label);
  if (!port) return label;
  return port[1] === (kind === "input" ? "in" : "out") ? "JACK" : undefined;
}
