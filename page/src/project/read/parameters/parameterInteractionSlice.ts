import { defineStoreSlice } from "../../../store/storeSlice.ts";
import type { ParameterChange, ParameterDomain, ParameterTarget, ParameterValue } from "./parameterDomain.ts";
import { cancelAllPreviews } from "./pendingPreviews.ts";

/** What a running interaction lets be heard in place of the project's own value. */
export interface ParameterOverlay<Domain extends ParameterDomain> extends ParameterChange<ParameterValue<Domain>> {
  /** Never used twice: by it, an interaction knows whether the overlay is still its own. */
  readonly generation: number;
  /** The generation, as soon as the value is being written. */
  readonly committedGeneration?: number;
}

export type TrackParameterOverlays = { readonly [Domain in ParameterDomain]?: ParameterOverlay<Domain> };

export interface ParameterInteractionState {
  /** Without a key for tracks that nobody is working on. */
  parameterOverlayByTrackId: ReadonlyMap<string, TrackParameterOverlays>;
  setParameterOverlay<Domain extends ParameterDomain>(
    trackId: string,
    domain: Domain,
    overlay: ParameterOverlay<Domain> | null,
  ): void;
  /** Gives the project's own value its place back, once the overlay's has been written there. */
  adoptParameterOverlay(trackId: string, domain: ParameterDomain): void;
  clearParameterOverlays(): void;
}

export const { slice: parameterInteractionSlice, store: parameterInteractionStore } =
  defineStoreSlice<ParameterInteractionState>("parameterInteraction", (set, get) => ({
    parameterOverlayByTrackId: new Map(),

    setParameterOverlay(trackId, domain, overlay) {
      const byTrack = get().parameterOverlayByTrackId;
      const { [domain]: previous, ...others } = byTrack.get(trackId) ?? {};
      if (!overlay && !previous) return;
      const overlays = overlay ? { ...others, [domain]: overlay } : others;
      const next = new Map(byTrack).set(trackId, overlays);
      if (Object.keys(overlays).length === 0) next.delete(trackId);
      set({ parameterOverlayByTrackId: next });
    },

    adoptParameterOverlay(trackId, domain) {
      const overlay = get().parameterOverlayByTrackId.get(trackId)?.[domain];
      if (overlay && isBeingCommitted(overlay)) get().setParameterOverlay(trackId, domain, null);
    },

    clearParameterOverlays() {
      cancelAllPreviews();
      set({ parameterOverlayByTrackId: new Map() });
    },
  }));

export const isBeingCommitted = ({ generation, committedGeneration }: ParameterOverlay<ParameterDomain>): boolean =>
  committedGeneration === generation;

export const getParameterOverlay = <Domain extends ParameterDomain>({
  domain,
  trackId,
}: ParameterTarget<Domain>): ParameterOverlay<Domain> | undefined =>
  parameterInteractionStore.getState().parameterOverlayByTrackId.get(trackId)?.[domain] as
    | ParameterOverlay<Domain>
    | undefined;
