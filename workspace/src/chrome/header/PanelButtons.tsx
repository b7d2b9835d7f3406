/*
 * Renders the buttons that switch the side panel's tab and those that show or hide the panels. Tab
 * and view mode are set in the shell store directly, while the side panel and the chat are toggled
 * by commands, whose ids also give the buttons their titles.
 */
import { FileBrowserToggle } from "@corvane/editors/fileBrowser";
import { shellStore } from "@corvane/page/appState";
import { dispatchCommand } from "@corvane/page/keyboard";
import { Button, formatCommandTitle, Icon, IconButton } from "@corvane/page/ui";

/** Chooses what the side panel shows. */
export function RightPanelTabSwitch() {
  const { rightPanelTab, setRightPanelTab, arrangementViewVisible, toggleArrangementView } = shellStore();
  // rightPanelTab is still the tab from before the press. Coming from the changes, the first press
  // on "Arrange" therefore only switches, and a second one brings hidden tracks back.
  function choose(id: typeof rightPanelTab) {
    // Who has hidden the tracks looks for them here.
    if (id === "workspace" && id === rightPanelTab && !arrangementViewVisible) toggleArrangementView();
    setRightPanelTab(id);
  }
  // Where text and name differ, both are read out, as in "Arrange workspace", so that the
  // accessible name holds the visible word.
  const tab = (id: typeof rightPanelTab, name: string, text: string, icon: "git-compare-arrows" | "chart-gantt") => (
    <button
      type="button"
      title={name}
      aria-label={name === text ? name : `${text} ${name.toLowerCase()}`}
      aria-pressed={rightPanelTab === id}
      onClick={() => choose(id)}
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
  // Falling notes take the workspace's place whether or not the right panel is open, so the way
  // back is offered instead of the toggles.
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
  const sidePanelLabel = rightPanelOpen ? "Hide side panel" : "Show side panel";
  return (
    <>
      {rightPanelOpen && <ChatToggle />}
      {/* The file browser opens the panel in which it stands. */}
      <FileBrowserToggle />
      <IconButton
        icon={rightPanelOpen ? "panel-right-close" : "panel-right-open"}
        label={sidePanelLabel}
        title={formatCommandTitle("view.toggle-side-panel", sidePanelLabel)}
        onClick={() => void dispatchCommand("view.toggle-side-panel")}
      />
    </>
  );
}

/**
 * Stands only beside an open side panel. With that closed the chat is shown whatever
 * chatPanelVisible says, and a press would change nothing to be seen.
 */
function ChatToggle() {
  const isChatVisible = shellStore.use.chatPanelVisible();
  const label = isChatVisible ? "Hide chat" : "Show chat";
  return (
    <IconButton
      icon="message-square"
      label={label}
      title={formatCommandTitle("view.toggle-chat", label)}
      onClick={() => void dispatchCommand("view.toggle-chat")}
    />
  );
}
