import { createCurrentValue } from "@corvane/page/store";
import type { PlaybackBridge } from "../bridge/index.ts";
import type { OutputIoPreferences, SidecarTransport } from "../host/index.ts";
import type { DesiredPlaybackRuntime } from "../plans/index.ts";
import type { PlaybackRefreshResult, ResolveSamplePath } from "../sampler/index.ts";

/** A note of a synthesizer that can't sound, since the samples that it plays aren't there. */
export interface BlockedSynthSampleNote {
  readonly trackId: string;
  readonly missingSampleIds: readonly string[];
  readonly reason?: "unavailable" | "loading";
}

interface PlaybackBridgeOptions {
  readonly transport: SidecarTransport;
  /** Plans are built in turn with whatever else changes the engine's tracks. */
  readonly serializePlanBuilds: <Result>(build: () => Promise<Result>) => Promise<Result>;
  /** Null when nothing plays. */
  readonly adoptWhilePlaying: () => Promise<PlaybackRefreshResult> | null;
  readonly readDesiredRuntime: () => DesiredPlaybackRuntime;
  /** The page shows edits that no plan can have yet. */
  readonly isAheadOfStore: () => boolean;
  readonly resolveSamplePath: ResolveSamplePath;
  readonly resolveOutputIo: () => Promise<OutputIoPreferences | null>;
  readonly onSynthSampleNoteOnBlocked: (note: BlockedSynthSampleNote) => void;
  /** The engine has told of itself. */
  readonly onDiagnostics: () => void;
  /** Not called while the host starts anew by itself: the page says so already. */
  readonly onFatalError: (error: Error) => void;
}

type CreatePlaybackBridge = (options: PlaybackBridgeOptions) => PlaybackBridge;

/** Bound once, at the page's start. */
export const playbackBridgeFactory = createCurrentValue<CreatePlaybackBridge>();

const blockedNoteHandler = createCurrentValue<(note: BlockedSynthSampleNote) => void>();

/** Answers the operation that takes the handler away. */
export const bindSynthSampleNoteOnBlockedHandler = blockedNoteHandler.bind;
export const tellOfBlockedNote = (note: BlockedSynthSampleNote): void => blockedNoteHandler.current()?.(note);
