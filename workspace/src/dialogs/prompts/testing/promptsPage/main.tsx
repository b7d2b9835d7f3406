// The prompts on an empty page, and whoever asks them.
import "../../../../boot/strictPage.ts";
import { resolveTheme } from "@corvane/agent";
import { chatProjectHost, newProjectNameHost, projectSlice, projectStore } from "@corvane/page/project/catalog";
import { sessionSlice, sessionStore } from "@corvane/page/session";
import { composeStoreSlices } from "@corvane/page/store";
import { AgentThemeProvider } from "@corvane/page/theme";
import { requestConfirm, requestRename } from "@corvane/page/ui";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { NewAgentProjectPicker } from "../../../agentProject/NewAgentProjectPicker.tsx";
import { ConfirmModal } from "../../../confirm/ConfirmModal.tsx";
import { NewProjectNameModal } from "../../../newProject/NewProjectNameModal.tsx";
import { RenameModal } from "../../../rename/RenameModal.tsx";

composeStoreSlices(sessionSlice, projectSlice).bind();
projectStore.setState({
  projects: ["Harbour Lights", "Paper Boats"].map((name) => ({ id: name, name, lifecycle: "local_only" as const })),
});
sessionStore.setState({ projectId: "Paper Boats" });

const answers: unknown[] = [];
/** The question is there when this ends. */
const noteAnswer = (ask: () => Promise<unknown>) => void flushSync(ask).then((value) => answers.push(value));
const isTaken = (name: string) => (name === "Bass" ? "There is one already." : null);
Object.assign(globalThis, {
  answers,
  askName: (canImport: boolean) => noteAnswer(() => newProjectNameHost.read().request({ canImport })),
  askRename: (initialValue: string, allowEmpty: boolean) =>
    noteAnswer(() => requestRename({ title: `Rename ${initialValue}`, initialValue, allowEmpty, validate: isTaken })),
  /** The question comes when the page gets round to it. */
  askNameLater: () => void newProjectNameHost.read().request({}),
  askToDelete: (subject: string) =>
    noteAnswer(() =>
      requestConfirm({ title: "Delete?", subject, explanation: " goes.", keepLabel: "Keep", loseLabel: "Delete" }),
    ),
  askProject: () => noteAnswer(() => chatProjectHost.read().request({})),
});

// Once the page is loaded, the prompts can be asked.
flushSync(() =>
  createRoot(document.getElementById("root")!).render(
    <AgentThemeProvider
      themeId={resolveTheme("studio")}
      fontFamily="helvetica"
      chatFontSizePx={13}
      onThemeChange={() => {}}
    >
      <NewProjectNameModal />
      <RenameModal />
      <ConfirmModal />
      <NewAgentProjectPicker />
    </AgentThemeProvider>,
  ),
);
