import "./workspace.css";
import { FileBrowserDockHost } from "../fileBrowser/index.ts";
import { INSTRUMENT_SAMPLE_TARGETS } from "../instruments/index.ts";
import { WorkspaceArrangementArea, type WorkspaceArrangementAreaProps } from "./WorkspaceArrangementArea.tsx";

/** Everything that makes music by hand: the arrangement, the panel below it, and the file browser at their right. */
export function WorkspaceEditors(props: WorkspaceArrangementAreaProps) {
  return (
    <div className="workspace-editors" data-testid="workspace-editors">
      <WorkspaceArrangementArea {...props} />
      <FileBrowserDockHost sampleTargets={INSTRUMENT_SAMPLE_TARGETS} />
    </div>
  );
}
