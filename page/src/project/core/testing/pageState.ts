import { compositionSlice } from "../../../appState/compositionSlice.ts";
import { appStorePort, arrangementLayoutPort, type ProjectTransport, transportPort } from "../../../appState/ports.ts";
import type { ProjectListState } from "../../../appState/projectList.ts";
import { selectionSlice } from "../../../appState/selectionSlice.ts";
import { shellSlice } from "../../../appState/shellSlice.ts";
import { catalogSlice } from "../../../session/catalogSlice.ts";
import { initializationSlice } from "../../../session/initializationSlice.ts";
import { sessionSlice } from "../../../session/sessionSlice.ts";
import { composeStoreSlices } from "../../../store/composeStoreSlices.ts";
import { defineStoreSlice } from "../../../store/storeSlice.ts";
import { entityIntentSlice } from "../../read/entityIntentSlice.ts";
import { projectionSlice } from "../../read/projectionSlice.ts";

/** The slices and ports that the project client works on, for tests and benchmarks. */
export function bindPageState(): () => void {
  const { slice: projectListSlice } = defineStoreSlice<ProjectListState>("projectList", () => ({ projects: [] }));
  const root = composeStoreSlices(
    sessionSlice,
    initializationSlice,
    catalogSlice,
    shellSlice,
    compositionSlice,
    selectionSlice,
    projectListSlice,
    projectionSlice,
    entityIntentSlice,
  );
  let transport: ProjectTransport = { tempo: 120, loopStart: 0, loopEnd: 16, isLooping: false, masterVolumeDb: 0 };
  const unbinds = [
    appStorePort.bind(root.api),
    transportPort.bind({
      read: () => transport,
      apply(change) {
        transport = { ...transport, ...change };
      },
    }),
    arrangementLayoutPort.bind({ rememberSelectedTrack: () => {}, pruneTracks: () => {} }),
    root.bind(),
  ];
  return () => {
    for (const unbind of unbinds.reverse()) unbind();
  };
}
