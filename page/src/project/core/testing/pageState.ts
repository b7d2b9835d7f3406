/*
 * Builds the application state that the project client needs, without any views. The slices are
 * composed into one store, whose API is bound to the app port beside the transport, layout and
 * sound name ports. A caller may replace the transport and the layout or add slices, and gets back
 * one function that releases all the bindings.
 */
import { compositionSlice } from "../../../appState/compositionSlice.ts";
import {
  appStorePort,
  arrangementLayoutPort,
  type ProjectTransport,
  soundNamePort,
  transportPort,
} from "../../../appState/ports.ts";
import type { ProjectListState } from "../../../appState/projectList.ts";
import { selectionSlice } from "../../../appState/selectionSlice.ts";
import { shellSlice } from "../../../appState/shellSlice.ts";
import { catalogSlice } from "../../../session/catalogSlice.ts";
import { initializationSlice } from "../../../session/initializationSlice.ts";
import { sessionSlice } from "../../../session/sessionSlice.ts";
import { composeStoreSlices } from "../../../store/composeStoreSlices.ts";
import { defineStoreSlice, type StoreSliceDefinition } from "../../../store/storeSlice.ts";
import { entityIntentSlice } from "../../read/entityIntentSlice.ts";
import { projectionSlice } from "../../read/projectionSlice.ts";

/** What stands above the project client. A test that needs none of it gives nothing. */
export interface StateAbove {
  // biome-ignore lint/suspicious/noExplicitAny: slices of any state make up one store
  readonly slices?: readonly StoreSliceDefinition<any>[];
  /** Without one, the transport only keeps what it is told. */
  readonly transport?: Parameters<typeof transportPort.bind>[0];
  readonly arrangementLayout?: Parameters<typeof arrangementLayoutPort.bind>[0];
}

/** The slices and ports that the project client works on, for tests and benchmarks. */
export function bindPageState({
  slices = [],
  transport = keepTransport(),
  arrangementLayout = { rememberSelectedTrack: () => {}, pruneTracks: () => {} },
}: StateAbove = {}): () => void {
  const { slice: projectListSlice } = defineStoreSlice<ProjectListState>("projectList", () => ({ projects: [] }));
  const hasProjectList = slices.some(({ name }) => name === "project");
  const root = composeStoreSlices(
    sessionSlice,
    initializationSlice,
    catalogSlice,
    shellSlice,
    compositionSlice,
    selectionSlice,
    projectionSlice,
    entityIntentSlice,
    ...(hasProjectList ? [] : [projectListSlice]),
    ...slices,
  );
  const unbinds = [
    appStorePort.bind(root.api as never),
    transportPort.bind(transport),
    arrangementLayoutPort.bind(arrangementLayout),
    soundNamePort.bind((presetId) => presetId),
    root.bind(),
  ];
  return () => {
    // Released in the opposite order of binding, so the composed store, bound last, goes first and
    // the app port goes last.
    for (const unbind of unbinds.reverse()) unbind();
  };
}

function keepTransport(): NonNullable<StateAbove["transport"]> {
  // Each apply replaces this object instead of changing it, so a value read earlier stays as it
  // was. Applying { tempo: 90 } leaves the loop from 0 to 16 in place.
  let transport: ProjectTransport = { tempo: 120, loopStart: 0, loopEnd: 16, isLooping: false, masterVolumeDb: 0 };
  return {
    read: () => transport,
    apply(change) {
      transport = { ...transport, ...change };
    },
  };
}
