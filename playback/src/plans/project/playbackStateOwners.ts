import { type ParameterInteractionState, parameterInteractionStore } from "@corvane/page/project/read";
import { type TransportState, transportStore } from "../../host/transport/transportSlice.ts";

export type ParameterOverlays = ParameterInteractionState["parameterOverlayByTrackId"];

/** What of a playing project isn't in the project: the transport, and what a hand holds at this moment. */
export interface OwnedPlaybackState<Transport = TransportState> {
  readonly transport: Transport;
  readonly overlays: ParameterOverlays;
}

export type PlaybackStateOwners = { readonly [Part in keyof OwnedPlaybackState]: () => OwnedPlaybackState[Part] };

export const DEFAULT_PLAYBACK_STATE_OWNERS: PlaybackStateOwners = {
  transport: transportStore.getState,
  overlays: () => parameterInteractionStore.getState().parameterOverlayByTrackId,
};

export const readPlaybackStateOwners = ({
  transport,
  overlays,
}: PlaybackStateOwners = DEFAULT_PLAYBACK_STATE_OWNERS): OwnedPlaybackState => ({
  transport: transport(),
  overlays: overlays(),
});

/** For work of several steps that must all see the same moment. */
export function pinPlaybackStateOwners(owners: PlaybackStateOwners): PlaybackStateOwners {
  const { transport, overlays } = readPlaybackStateOwners(owners);
  return { transport: () => transport, overlays: () => overlays };
}
