/*
 * Connects the preview player to the playback engine and the file client. Loading goes through the
 * file client, while starts, stops and gain changes each become one engine command whose answer is
 * passed back.
 */
import {
  type AudioEngineCommand,
  buildLoadedPreviewStart,
  buildNotesPreviewStart,
  buildPreviewStop,
  buildSetPreviewGain,
} from "@corvane/agent";
import { getEngineDiagnostics } from "@corvane/playback/host";
import { getPlaybackBridge } from "@corvane/playback/player";
import type { FileBrowserClient } from "../../media/index.ts";
import type { FilePreviewClient, PreviewHostStatus } from "./filePreviewPlayer.ts";

export interface FilePreviewEngine {
  sendCommands(commands: readonly AudioEngineCommand[]): Promise<boolean>;
  hostStatus(): PreviewHostStatus | null;
}

/** The engine that also plays the song. Without one, no command is taken. */
export const filePreviewEngine: FilePreviewEngine = {
  // The bridge is looked up on every call, so one that appears later is used. False makes the
  // player report a start as "unavailable".
  sendCommands: async (commands) =>
    (await getPlaybackBridge()?.sendCommandsAndAwait(commands, "filePreview", { softDrop: true })) ?? false,
  // Null means that nothing is known, and the player then leaves its state alone.
  hostStatus: () => getEngineDiagnostics()?.preview ?? null,
};

/**
 * sendCommands is taken out of the engine object, so an implementation must not rely on "this".
 */
export const createPreviewClient = (
  client: Pick<FileBrowserClient, "previewLoad">,
  { sendCommands }: Pick<FilePreviewEngine, "sendCommands">,
): FilePreviewClient => ({
  load: ({ rootId, relPath }, previewId) => client.previewLoad(rootId, relPath, previewId),
  startAudio: (previewId, timing) => sendCommands([buildLoadedPreviewStart(previewId, timing)]),
  startMidi: (notes, timing) => sendCommands([buildNotesPreviewStart(notes, timing)]),
  stop: () => sendCommands([buildPreviewStop()]),
  setGain: (gain) => sendCommands([buildSetPreviewGain(gain)]),
});
