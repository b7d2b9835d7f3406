import { dispatchCommand } from "@corvane/page/keyboard";
import { useProjectTracks } from "@corvane/page/project/read";
import { initializationStore, sessionStore } from "@corvane/page/session";
import { trackStyle } from "@corvane/page/theme";
import { Button } from "@corvane/page/ui";
import { WaitingScreen } from "./WaitingScreen.tsx";

/** Stands where the chat and the editors will. */
export function ProjectPanel() {
  const projectId = sessionStore.use.projectId();
  const projectName = sessionStore.use.projectName();
  const status = initializationStore.use.bootstrapStatus();
  if (!projectId) {
    return (
      <div className="empty">
        <h2>No project open</h2>
        <p>Choose one of your projects on the left, or begin a new one.</p>
        <Button onClick={() => void dispatchCommand("project.new")}>New Project</Button>
      </div>
    );
  }
  if (status !== "ready") return <WaitingScreen text={`Opening ${projectName}…`} />;
  return (
    <>
      <header>
        <h1 className="cut strong" data-testid="studio-current-project">
          {projectName}
        </h1>
      </header>
      <TrackList />
      <p className="label">The editors are still being built. Your project is kept as it is.</p>
    </>
  );
}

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
