// A file field over an open project, for tests in the real browser.
import { confirmedRevision, type EngineProjectSnapshot } from "@corvane/project-ops";
import { createRoot } from "react-dom/client";
import { AgentThemeProvider } from "../../../../../theme/index.ts";
import { refreshWorkingProjection } from "../../../../core/adoption/adoptTransition.ts";
import { startProjectSession } from "../../../../core/projectSession.ts";
import { requireLocalProjectBridge } from "../../../../core/store/localProjectBridge.ts";
import { bindPageState } from "../../../../core/testing/pageState.ts";
import { useProjectView } from "../../../../read/selectors/appViewHooks.ts";
import { selectTrack } from "../../../../read/selectors/trackListSelection.ts";
import type { RememberedMidiImport } from "../../useMidiImportDecision.tsx";
import { useMidiUpload } from "../../useMidiUpload.ts";

declare global {
  var invokeStore: (channel: string, ...args: unknown[]) => Promise<unknown>;
}

globalThis.corvaneDesktop = {
  localProject: { invoke: (...call: [string]) => globalThis.invokeStore(...call), on: () => () => {} },
} as never;
bindPageState();
const remembered: RememberedMidiImport[] = [];

Object.assign(globalThis, {
  probe: {
    remembered,
    selectTrack,
    async open(snapshot: EngineProjectSnapshot) {
      await requireLocalProjectBridge().seedProjectStateIfAbsent(snapshot, confirmedRevision(snapshot.revision));
      await refreshWorkingProjection(startProjectSession(snapshot.projectId), "boot");
    },
  },
});

function MidiImportPage() {
  const { uploadMidi, error, importDialog } = useMidiUpload({ onRemember: (settings) => remembered.push(settings) });
  const { trackOrder, tracks, clips, clipsByTrack } = useProjectView();
  return (
    <main>
      <input type="file" aria-label="MIDI file" onChange={({ target }) => uploadMidi(target.files?.[0])} />
      <p role="alert">{error}</p>
      <ul>
        {trackOrder.map((id) => (
          <li key={id}>
            {[tracks.get(id)?.name, ...(clipsByTrack.get(id) ?? []).map((clipId) => clips.get(clipId)?.name)].join(
              ": ",
            )}
          </li>
        ))}
      </ul>
      {importDialog}
    </main>
  );
}

createRoot(document.getElementById("root")!).render(
  <AgentThemeProvider themeId="studio" fontFamily="helvetica" chatFontSizePx={13} onThemeChange={() => {}}>
    <MidiImportPage />
  </AgentThemeProvider>,
);
