import { playbackRefresh } from "@corvane/page/project/read";
import { createCurrentValue } from "@corvane/page/store";
import type { PlaybackAudioRequest } from "../host/index.ts";

export interface PlaybackRefreshResult {
  readonly ok: boolean;
  readonly message?: string;
}

type RefreshPlaybackAudio = (request: PlaybackAudioRequest) => Promise<PlaybackRefreshResult>;

const refresh = createCurrentValue<RefreshPlaybackAudio>();

/** Lets what plays follow a change. Where nothing can play, there is nothing to follow. */
export const requestPlaybackAudioRefresh = async (request: PlaybackAudioRequest): Promise<PlaybackRefreshResult> =>
  refresh.current()?.(request) ?? { ok: true };

/** For the playback engine, which then also hears what the project's own changes ask for. */
export function bindPlaybackAudioRefresh(handler: RefreshPlaybackAudio): () => void {
  const unbinds = [refresh.bind(handler), playbackRefresh.bind(handler)];
  return () => {
    for (const unbind of unbinds) unbind();
  };
}
