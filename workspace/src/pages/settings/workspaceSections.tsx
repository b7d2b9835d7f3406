import type { SettingsSectionDeps } from "@corvane/page/settings";
import { AudioSettingsSection } from "./AudioSettingsSection.tsx";
import { EditorSettingsSection } from "./EditorSettingsSection.tsx";
import { LayoutSettingsSection } from "./LayoutSettingsSection.tsx";
import { RecordingSettingsSection } from "./RecordingSettingsSection.tsx";

/** The settings of the sound, of recording, of the editors and of their places. */
export const workspaceSections: SettingsSectionDeps["workspaceSections"] = {
  audio: () => <AudioSettingsSection />,
  recording: () => <RecordingSettingsSection />,
  editor: () => <EditorSettingsSection />,
  layout: () => <LayoutSettingsSection />,
};
