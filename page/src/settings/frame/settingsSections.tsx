/*
 * Builds the list of settings sections, each with what is needed to find, list and show it. The
 * title and keywords serve the search, the group and icon the sidebar, and `render` makes the
 * content. The render functions made here close over the `deps` of their call, so a list that is
 * kept goes on showing the old values; it has to be built anew when they change.
 */
import { PROVIDER_KEY_PROVIDERS } from "@corvane/api-contracts";
import type { ReactNode } from "react";
import { Icon } from "../../ui/Icon.tsx";
import type { IconName } from "../../ui/iconShapes.ts";
import { ModelsSettingsSection } from "../models/ModelsSettingsSection.tsx";
import type { ProviderKeysState } from "../models/useProviderKeys.ts";
import { AppearanceSettingsSection } from "../sections/AppearanceSettingsSection.tsx";
import { GeneralSettingsSection } from "../sections/GeneralSettingsSection.tsx";
import { ProfileSettingsSection } from "../sections/ProfileSettingsSection.tsx";
import type { UpdateControls } from "../updates/useUpdateControls.ts";
import type { SearchableSection } from "./sectionRouting.ts";

/**
 * The sidebar keeps the order of the groups it is given. `as const` keeps the ids as literal
 * types, so a section that names an unknown group doesn't compile.
 */
export const SETTINGS_SECTION_GROUPS = Object.freeze([
  { id: "workspace", label: "Workspace" },
  { id: "account", label: "Account" },
  { id: "preferences", label: "Preferences" },
] as const);

export type SettingsSectionGroup = (typeof SETTINGS_SECTION_GROUPS)[number];

export interface SettingsSectionDescriptor extends SearchableSection {
  readonly group: SettingsSectionGroup["id"];
  readonly icon: ReactNode;
  /**
   * A function, so that building the list creates no section's content; that happens only for the
   * section whose `render` is called.
   */
  readonly render: () => ReactNode;
}

/** What the sections get from the page that shows them. */
export interface SettingsSectionDeps {
  readonly providerKeys: ProviderKeysState;
  readonly updates: UpdateControls;
  readonly userEmail: string | null;
  readonly onSignOut: () => void;
  /** Without it there is no page for instruments to go to. */
  readonly onManageInstruments?: () => void;
  readonly account: {
    /** Opens the account's page on the service's web site. */
    readonly handleManageAccount: () => void;
  };
  /** The sections that set what the editors and the sound do. */
  readonly workspaceSections: Readonly<Record<"audio" | "recording" | "editor" | "layout", () => ReactNode>>;
}

/** In the order of search results; the sidebar has them by group. */
export function buildSettingsSections(deps: SettingsSectionDeps): readonly SettingsSectionDescriptor[] {
  // These four are passed on as they are and get nothing from `deps`.
  const { audio, recording, editor, layout } = deps.workspaceSections;
  // The order decides where a search leads when it drops the active section: "piano roll" is a
  // keyword of both "editor" and "layout", and "editor" is taken because it stands first. The id
  // "general" has to stay, as `useSettingsSectionRouting` starts there when no known section is
  // requested.
  return [
    section("general", "General", "workspace", "settings", () => <GeneralSettingsSection {...deps} />),
    section("profile", "Profile", "account", "user", () => <ProfileSettingsSection {...deps} />),
    section("appearance", "Appearance", "preferences", "palette", () => <AppearanceSettingsSection />),
    section("models", "Models", "preferences", "sparkles", () => <ModelsSettingsSection {...deps} />),
    section("audio", "Audio", "workspace", "volume-2", audio),
    section("recording", "Recording", "workspace", "mic", recording),
    section("editor", "Editor", "workspace", "piano", editor),
    section("layout", "Layout", "workspace", "layout-panel-left", layout),
  ];
}

/**
 * The id has to be a key of `KEYWORDS`, so a new section without keywords doesn't compile. Both
 * constants stand below the function that uses them, which works as long as it is called only
 * after the module has been evaluated.
 */
const section = (
  id: keyof typeof KEYWORDS,
  title: string,
  group: SettingsSectionGroup["id"],
  icon: IconName,
  render: () => ReactNode,
): SettingsSectionDescriptor => ({
  id,
  title,
  group,
  keywords: KEYWORDS[id],
  icon: <Icon name={icon} size={14} />,
  render,
});

/** What a section is found by, besides its title. */
const KEYWORDS = {
  general: [
    "instruments",
    "download",
    "agent",
    "new agent",
    "active project",
    "startup",
    "prompt",
    "recent projects",
    "welcome",
    "update",
    "updates",
    "version",
    "check for updates",
  ],
  profile: ["email", "account", "sign out", "profile", "manage account"],
  appearance: [
    "theme",
    "dark",
    "light",
    "color",
    "appearance",
    "compact",
    "thinking",
    "tools",
    "chat",
    "tooltip",
    "hover",
    "hints",
    "spectrum",
    "effect",
    "rack",
    "analyzer",
    "background",
    "rainbow",
    "inherit",
    "palette",
    "custom",
  ],
  models: ["models", "chat", "byok", "provider", "api key", ...PROVIDER_KEY_PROVIDERS],
  audio: ["audio", "output", "device", "latency", "buffer", "speakers", "interface"],
  recording: [
    "midi",
    "input",
    "audio input",
    "microphone",
    "analog",
    "monitor",
    "count-in",
    "metronome",
    "quantize",
    "record",
    "loop",
    "merge",
    "replace",
    "stop",
    "pause",
    "playhead",
  ],
  editor: [
    "grid",
    "typing",
    "scale",
    "ghost notes",
    "falling notes",
    "clip",
    "velocity",
    "piano roll",
    "import",
    "overwrite",
  ],
  layout: ["arrangement", "piano roll", "tracks", "side panel", "layout", "workspace"],
} as const;
