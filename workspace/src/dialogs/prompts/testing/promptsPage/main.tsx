// The prompts on an empty page, and whoever asks them.
import "../../../../boot/strictPage.ts";
import { resolveTheme } from "@corvane/agent";
import { chatProjectHost, newProjectNameHost, projectSlice, projectStore } from "@corvane/page/project/catalog";
import { sessionSlice, sessionStore } from "@corvane/page/session";
import { composeStoreSlices } from "@corvane/page/store";
import { AgentThemeProvider } from "@corvane/page/theme";
import { requestRename } from "@corvane/page/ui";
import { createRoot } from "react-dom/client";
import { NewAgentProjectPicker } from "../../../agentProject/NewAgentProjectPicker.tsx";
import { NewProjectNameModal } from "../../../newProject/NewProjectNameModal.tsx";
import { RenameModal } from "../../../rename/RenameModal.tsx";

composeStoreSlices(sessionSlice, projectSlice).bind();
projectStore.setState({
  projects: ["Harbour Lights", "Paper Boats"].map((name) => ({ id: name, name, lifecycle: "local_only" as const })),
});
sessionStore.setState({ projectId: "Paper Boats" });

const answers: unknown[] = [];
const noted = (answer: Promise<unknown>) => void answer.then((value) => answers.push(value));
const isTaken = (name: string) => (name === "Bass" ? "There is one already." : null);
Object.assign(globalThis, {
  answers,
  askName: (canImport: boolean) => noted(newProjectNameHost.read().request({ canImport })),
  askRename: (initialValue: string, allowEmpty: boolean) =>
    noted(requestRename({ title: `Rename ${initialValue}`, initialValue, allowEmpty, validate: isTaken })),
  askProject: () => noted(chatProjectHost.read().request({})),
});

createRoot(document.getElementById("root")!).render(
  <AgentThemeProvider
    themeId={resolveTheme("studio")}
    fontFamily="helvetica"
    chatFontSizePx={13}
    onThemeChange={() => {}}
  >
    <NewProjectNameModal />
    <RenameModal />
    <NewAgentProjectPicker />
  </AgentThemeProvider>,
);
