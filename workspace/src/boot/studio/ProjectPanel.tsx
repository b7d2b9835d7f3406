/*
 * Fills the places of the editors and the chat with text and a plain list of tracks. What is shown
 * comes from shared stores, so the panels take no props and redraw when the tab, the project or
 * its bootstrap status changes. The project panel goes from no project, through opening, to the
 * tracks.
 */
import { shellStore } from "@corvane/page/appState";
import { dispatchCommand } from "@corvane/page/keyboard";
import { useProjectTracks } from "@corvane/page/project/read";
import { initializationStore, sessionStore } from "@corvane/page/session";
import { trackStyle } from "@corvane/page/theme";
import { Button } from "@corvane/page/ui";
import { WaitingScreen } from "./WaitingScreen.tsx";

/** Stands where the editors will. */
export function EditorsPanel() {
  const isShowingChanges = shellStore.use.rightPanelTab() === "diffs";
  return (
    <div className="empty">
      <p>{isShowingChanges ? "The list of changes is" : "The editors are"} still being built.</p>
    </div>
  );
}

/** Stands where the chat will. */
export function ProjectPanel() {
  const projectId = sessionStore.use.projectId();
  const projectName = sessionStore.use.projectName();
  const status = initializationStore.use.bootstrapStatus();
  // Checked before the status, so a "ready" without a project can't lead to a track list.
  if (!projectId) {
    return (
      <div className="empty">
        <h2>No project open</h2>
        <p>Choose one of your projects on the left, or begin a new one.</p>
        <Button onClick={() => void dispatchCommand("project.new")}>New Project</Button>
      </div>
    );
  }
  // Every status but "ready" ends here, so TrackList is mounted, and reads the tracks, only once
  // the project is open.
  if (status !== "ready") return <WaitingScreen text={`Opening ${projectName}…`} />;
  return (
    <div className="studio-tracks scroll">
      <TrackList />
      <p className="label">The chat is still being built. Your project is kept as it is.</p>
    </div>
  );
}

/**
 * The id is the key, so two tracks of the same name stay apart. A track without a colorIndex is
 * styled as 0.
 */
function TrackList() {
  const tracks = useProjectTracks();
  if (tracks.length === 0) return <p>This project has no tracks yet.</p>;
  return (
    <ul aria-label="Tracks">
      {tracks.map(({ id, name, colorIndex = 0 }) => (
        <li key={id} style={trackStyle(colorIndex)}>
          {name}
        </li>
      ))}
    </ul>
  );
}
