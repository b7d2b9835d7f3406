// Stand-ins for parts of the studio that aren't built yet. Each goes when its part comes; this file goes with the last.
// Three more are whole files or lists: "ProjectPanel.tsx" stands where the chat and the editors will, "Sidebar.tsx" is
// the short form of the project list and the account menu, and "agentStore.ts" names the slices that it doesn't have.

import type { AppCommand, CommandId } from "@corvane/agent";

const nothing = () => null;

/** The settings of the sound, of recording and of the editors come with their parts. */
export const UNBUILT_SECTIONS = { audio: nothing, recording: nothing, editor: nothing, layout: nothing };

export const isSectionBuilt = ({ id }: { readonly id: string }): boolean => !Object.hasOwn(UNBUILT_SECTIONS, id);

const never = { enabled: () => false };

const tellThatItComes = (what: string): Pick<AppCommand, "run"> => ({
  run: ({ notify }) => void notify("info", `${what} still being built.`),
});

/** The main menu greys out what says that it can't be used. The rest it always offers, so each has an answer. */
export const UNBUILT_COMMANDS: { readonly [Id in CommandId]?: Pick<AppCommand, "enabled" | "run"> } = {
  "export.midi": never,
  "export.mix": never,
  "export.stems": never,
  "file-browser.search": tellThatItComes("The file browser is"),
  "view.show-clip": tellThatItComes("The editors are"),
  "view.show-device": tellThatItComes("The editors are"),
  "view.show-mix": tellThatItComes("The mixer is"),
  "view.toggle-arrangement": never,
  "view.toggle-detail-panel": never,
  "view.toggle-falling-notes": never,
  "view.toggle-file-browser": never,
  "view.toggle-tracks": never,
};
