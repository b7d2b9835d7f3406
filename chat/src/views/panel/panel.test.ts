/*
 * Checks the panel's logic without a browser: where a new chat goes, what labels and breadcrumb
 * say, how an unsent message comes back, and what is announced of a run. The cases for new chats
 * share a set of fake steps that note what they did in one list, so that a whole run is compared
 * as a single ordered sequence. Each case replaces just the steps it is about.
 */
import type { ModelPreset } from "@corvane/page/models";
import { createElement } from "react";
import { renderToStaticMarkup } from "react-dom/server";
import { expect, it } from "vitest";
import { modelEffortTriggerLabel, presetLineText } from "../composer/model/modelLabels.ts";
import { agentOutcome } from "./AgentNews.tsx";
import { ChatBreadcrumb } from "./ChatBreadcrumb.tsx";
import { type NewChatSteps, startNewChat } from "./newChat/startNewChat.ts";
import { givenBack } from "./start/submitPrompt.ts";

/**
 * The changes are spread last and so win over the defaults. A replaced step notes nothing in the
 * list unless it does so itself.
 */
function newChatSteps(changes: Partial<NewChatSteps> = {}) {
  const done: string[] = [];
  const steps: NewChatSteps = {
    currentProjectId: "open",
    listProjects: () => [
      { id: "open", name: "Open" },
      { id: "other", name: "Other" },
    ],
    alwaysInActiveProject: false,
    requestChatProject: async () => ({ action: "select", projectId: "other" }),
    createChat: async (title, projectId) => ({ id: `${title} in ${projectId}` }),
    // Runs the callback only after noting the move, as the real order demands: "went to Other" has
    // to stand before "New Chat in other".
    async navigateToProject(_, name, afterOpen) {
      done.push(`went to ${name}`);
      await afterOpen?.();
      return "completed";
    },
    createAndOpenNewProject: async ({ promptForName }) =>
      void done.push(`new project: ${JSON.stringify(await promptForName?.({}))}`),
    onCreated: (chatId) => done.push(chatId),
    // Writes the label of the offered action behind the message, which is why the expected texts
    // end in "Try again".
    notify: (level, message, action) => done.push(`${level}: ${message} ${action?.label}`),
    ...changes,
  };
  return { steps, done };
}

it.each<[string, Partial<NewChatSteps>, string[]]>([
  ["the chosen project, once it is open", {}, ["went to Other", "New Chat in other"]],
  ["the open project without asking", { alwaysInActiveProject: true }, ["New Chat in open"]],
  [
    "the chosen project when none is open",
    { alwaysInActiveProject: true, currentProjectId: null },
    ["went to Other", "New Chat in other"],
  ],
  [
    "a new project",
    { requestChatProject: async () => ({ action: "create", name: "Song" }) },
    ['new project: {"action":"create","name":"Song"}'],
  ],
  [
    "nowhere when the disk is full, and says so",
    { createChat: () => Promise.reject(new Error("ENOSPC: no space left on device, write")) },
    ["went to Other", "error: The chat couldn’t be created. The disk is full. Try again"],
  ],
  [
    "nowhere without a connection, and says what helps",
    { createChat: () => Promise.reject(new TypeError("Failed to fetch")), alwaysInActiveProject: true },
    ["error: The chat couldn’t be created. Corvane can’t be reached right now. Check your connection. Try again"],
  ],
  ["nowhere when the user thinks better of it", { requestChatProject: async () => ({ action: "cancel" }) }, []],
  ["nowhere when the project is gone", { requestChatProject: async () => ({ action: "select", projectId: "x" }) }, []],
])("starts a chat in %s", async (_, changes, expected) => {
  const { steps, done } = newChatSteps(changes);
  await startNewChat(steps);
  expect(done).toEqual(expected);
});

it("tries only to open a new project again that was made and couldn't be opened", async () => {
  // Keeps the actions that notify offers, so that the test can press "Try again" itself.
  const tries: (() => void)[] = [];
  const { steps, done } = newChatSteps({
    requestChatProject: async () => ({ action: "create" }),
    async createAndOpenNewProject({ navigateToProject }) {
      done.push("made");
      await navigateToProject("new", "New");
    },
    async navigateToProject(id) {
      done.push(`open ${id}`);
      // The first opening fails because no retry is kept yet. Once notify has stored one, opening
      // succeeds.
      if (tries.length === 0) throw new Error("The disk is full.");
      return "completed";
    },
    notify(_, message, action) {
      done.push(message);
      tries.push(action!.run);
    },
  });
  await startNewChat(steps);
  // Isn't awaited, so the second "open new" must be noted before anything yields. A second "made"
  // would mean that the retry had made another project.
  tries[0]?.();
  expect(done).toEqual(["made", "open new", "The project couldn’t be opened. The disk is full.", "open new"]);
});

it("names the model on the button, and who pays for a preset", () => {
  const deep = { id: "deep", label: "Deep", model: "anthropic/claude-opus-5.5", modelLabel: "Claude Opus 5.5" };
  const presets = [{ ...deep, effort: "high", available: true } as ModelPreset];
  const control = { advanced: false, presets, activePreset: undefined, custom: undefined, model: deep.model } as const;
  const label = (changes: object) => modelEffortTriggerLabel({ ...control, effort: "low", ...changes });
  // The effort handed in is "low", yet the label says High: a preset brings its own effort.
  // Without a preset, or in advanced mode, the "low" shows.
  expect(label({ activePreset: "deep" })).toEqual({ short: "Deep", full: "Deep, Claude Opus 5.5 High" });
  expect(label({ custom: {} })).toEqual({ short: "Custom", full: "Custom, Claude Opus 5.5 Low" });
  expect(label({ advanced: true, activePreset: "deep" }).short).toBe("Claude Opus 5.5 Low");
  expect(label({ presets: [], modelLabelOverride: "Default" }).full).toBe("Default");
  expect(presetLineText(presets[0]!, { byok_anthropic_enabled: true } as never)).toBe(
    "Hardest problems, most thorough. Billed to your Anthropic API key.",
  );
});

it("calls no chat new whose title is still on its way", () => {
  // No chat title is given in either case, so the flag alone decides between an empty text and
  // "New Chat".
  const shown = (isTitleAwaited: boolean) =>
    renderToStaticMarkup(createElement(ChatBreadcrumb, { projectName: "Song", isTitleAwaited }));
  expect(shown(true)).not.toContain("New Chat");
  expect(shown(false)).toContain("New Chat");
});

it("gives an unsent message back above what was typed since, and once", () => {
  // An empty field gets "Hi" alone. "History" begins with the same letters but is other text, so
  // the message goes on a line above it. "Hi " already is the message but for the space, and stays
  // as typed.
  const givenBackTo = ["", "History", "Hi "].map(givenBack("Hi"));
  expect(givenBackTo).toEqual(["Hi", "Hi\nHistory", "Hi "]);
});

it("doesn't call a run answered that has failed or not begun, or before the chat's end has been read", () => {
  const [sent, answer] = [{ role: "user" }, { role: "assistant" }] as const;
  const failed = { ...answer, metadata: { failure: { text: "Too many requests" } } };
  const stopped = { ...answer, metadata: { cancelledRequest: true } };
  // The last message decides. An empty list and a list that ends with the user's message both give
  // no news, even with an answer before it.
  expect([[], [answer, sent], [sent, failed], [sent, answer], [sent, stopped]].map(agentOutcome)).toEqual([
    "",
    "",
    "The agent couldn't finish.",
    "The agent has answered.",
    "The agent has stopped.",
  ]);
});
