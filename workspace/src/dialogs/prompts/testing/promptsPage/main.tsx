// The prompts on an empty page, and whoever asks them.
import "../../../../boot/strictPage.ts";
import { chatProjectHost, newProjectNameHost, projectSlice, projectStore } from "@corvane/page/project/catalog";
import { sessionStore } from "@corvane/page/session";
import { mountTestPage } from "@corvane/page/testing/mount";
import { requestConfirm, requestRename } from "@corvane/page/ui";
import { flushSync } from "react-dom";
import { NewAgentProjectPicker } from "../../../agentProject/NewAgentProjectPicker.tsx";
import { ConfirmModal } from "../../../confirm/ConfirmModal.tsx";
import { NewProjectNameModal } from "../../../newProject/NewProjectNameModal.tsx";
import { RenameModal } from "../../../rename/RenameModal.tsx";

/**
 * The tests read this same array through the global object. An answer is added when its promise
 * settles, so the order is that of the answers and not of the questions.
 */
const answers: unknown[] = [];
/** The question is there when this ends. */
const noteAnswer = (ask: () => Promise<unknown>) => void flushSync(ask).then((value) => answers.push(value));
/**
 * Refuses one name, so that a test can have both a taken and a free one.
 */
const isTaken = (name: string) => (name === "Bass" ? "There is one already." : null);
// The tests call these by name in evaluated text, which reaches globals but not what a module
// keeps to itself.
Object.assign(globalThis, {
  answers,
  // The host is read at each call, because these functions are set up before the page below is
  // mounted.
  askName: (canImport: boolean) => noteAnswer(() => newProjectNameHost.read().request({ canImport })),
  askRename: (initialValue: string, allowEmpty: boolean) =>
    noteAnswer(() => requestRename({ title: `Rename ${initialValue}`, initialValue, allowEmpty, validate: isTaken })),
  /** The question comes when the page gets round to it. */
  askNameLater: () => void newProjectNameHost.read().request({}),
  // The explanation starts with a blank since it follows the subject: "Harbour Lights" and "
  // goes." read as one sentence.
  askToDelete: (subject: string) =>
    noteAnswer(() =>
      requestConfirm({ title: "Delete?", subject, explanation: " goes.", keepLabel: "Keep", loseLabel: "Delete" }),
    ),
  askProject: () => noteAnswer(() => chatProjectHost.read().request({})),
});

mountTestPage({
  slices: [projectSlice],
  // Each project's id is its name, so an answer such as projectId "Harbour Lights" can be read
  // without a table.
  prepare() {
    const names = ["Harbour Lights", "Paper Boats"];
    projectStore.setState({ projects: names.map((name) => ({ id: name, name, lifecycle: "local_only" })) });
    sessionStore.setState({ projectId: "Paper Boats" });
  },
  view: (
    <>
      <NewProjectNameModal />
      <RenameModal />
      <ConfirmModal />
      <NewAgentProjectPicker />
    </>
  ),
});
