import { FileBrowserToggle } from "@corvane/editors/fileBrowser";
import { shellStore } from "@corvane/page/appState";
import { dispatchCommand } from "@corvane/page/keyboard";
import { Button, formatCommandTitle, Icon, IconButton } from "@corvane/page/ui";

/** Chooses what the side panel shows. */
export function RightPanelTabSwitch() {
  const { rightPanelTab, setRightPanelTab } = shellStore();
  const tab = (id: typeof rightPanelTab, name: string, text: string, icon: "git-compare-arrows" | "chart-gantt") => (
    <button
      type="button"
      title={name}
      aria-label={name}
      aria-pressed={rightPanelTab === id}
      onClick={() => setRightPanelTab(id)}
    >
      <Icon name={icon} size={14} />
      <span>{text}</span>
    </button>
  );
  return (
    <div className="bed bar panel-tabs">
      {tab("diffs", "Changes", "Changes", "git-compare-arrows")}
      {tab("workspace", "Workspace", "Arrange", "chart-gantt")}
    </div>
  );
}

/** Open, widen and close the panels. */
export function PanelButtons() {
  const { viewMode, rightPanelOpen, setViewMode } = shellStore();
  if (viewMode === "falling-notes") {
    return (
      <Button
        variant="ghost"
        icon="chart-gantt"
        aria-label="Return to workspace"
        title="Return to workspace"
        onClick={() => setViewMode("workspace")}
      >
        Workspace
      </Button>
    );
  }
  if (rightPanelOpen) return <SidePanelToggles />;
  return (
    <IconButton
      icon="panel-right-open"
      label="Show side panel"
      title={formatCommandTitle("view.toggle-side-panel", "Show side panel")}
      onClick={() => void dispatchCommand("view.toggle-side-panel")}
    />
  );
}

function SidePanelToggles() {
  const isChatVisible = shellStore.use.chatPanelVisible();
  const chatLabel = isChatVisible ? "Expand panel" : "Show chat";
  return (
    <>
      <FileBrowserToggle />
      <IconButton
        icon="message-square"
        label={chatLabel}
        title={formatCommandTitle("view.toggle-chat", chatLabel)}
        aria-pressed={!isChatVisible}
        onClick={() => void dispatchCommand("view.toggle-chat")}
      />
      <IconButton
        icon="panel-right-close"
        label="Hide side panel"
        title={formatCommandTitle("view.toggle-side-panel", "Hide side panel")}
        onClick={() => void dispatchCommand("view.toggle-side-panel")}
      />
    </>
  );
}
