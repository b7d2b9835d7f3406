/*
 * Draws the Appearance page of the settings: theme, text, and interface switches. The section
 * itself holds no state. Its rows read the stored settings and write them back through the
 * settings provider, so a change travels from a control to the provider and returns as a new
 * value. The font row sits here beside its labels, while text size and effect colors have
 * components of their own.
 */
import { type FontFamily, resolveFontFamily } from "@corvane/agent";
import { DEFAULT_FONT_FAMILY } from "../../theme/fontTokens.ts";
import { ThemePicker } from "../../theme/ThemePicker.tsx";
import { Button } from "../../ui/Button.tsx";
import { SettingsGroup, SettingsHeading, SettingsSection, SettingsSelectRow } from "../frame/SettingsRows.tsx";
import { useUserSetting, useUserSettingsActions } from "../UserSettingsProvider.tsx";
import { EffectColorSettings } from "./EffectColorSettings.tsx";
import { SettingToggleRow } from "./SettingToggleRow.tsx";
import { TextSizeRow } from "./TextSizeRow.tsx";

/**
 * Where a switch has both a title and a label, the label is its accessible name: the tests find
 * "Show effect spectrum backgrounds", not the visible title. Changing either text can therefore
 * break a lookup.
 */
export function AppearanceSettingsSection() {
  return (
    <SettingsSection
      title="Appearance"
      description="Theme, text, and interface preferences. These stay on this computer."
    >
      <SettingsHeading label="Theme">
        <ThemePicker />
      </SettingsHeading>
      <SettingsGroup label="Text">
        <TextSizeRow />
        <FontRow />
      </SettingsGroup>
      <SettingsGroup label="Interface">
        <SettingToggleRow
          setting="show_hover_tooltips"
          title="Show hover tooltips"
          description="Show labels as soon as you hover toolbar buttons and other controls. Turn this off to hide hover tooltips."
        />
        <SettingToggleRow
          setting="show_effect_spectrum_background"
          title="Effect spectrum backgrounds"
          label="Show effect spectrum backgrounds"
          description="Show a live spectrum behind each effect in the Device rack. Turn this off to hide the overlay."
        />
        <EffectColorSettings />
        <SettingToggleRow
          setting="chat_activity_compact"
          title="Compact tool and thinking steps"
          description="Group tool calls and thinking into expandable summaries instead of showing every step inline."
        />
      </SettingsGroup>
    </SettingsSection>
  );
}

/**
 * The Record type demands a label for every FontFamily, so a new family fails to compile until it
 * is named here. The order of the keys is the order of the options in the list.
 */
export const FONT_FAMILY_LABELS: Readonly<Record<FontFamily, string>> = { helvetica: "Helvetica", system: "System" };

function FontRow() {
  const { updateUserSettings } = useUserSettingsActions();
  // Resolved before use, so that the select and the Reset button's comparison both work on a
  // FontFamily.
  const family = resolveFontFamily(useUserSetting("font_family"));
  return (
    <SettingsSelectRow
      title="Font"
      description="Typeface for Studio text. System uses your operating system's interface font."
      select={{
        value: family,
        // The event carries a plain string, which resolveFontFamily turns into a FontFamily before
        // it is stored.
        onChange: (event) => updateUserSettings({ font_family: resolveFontFamily(event.target.value) }),
      }}
      options={Object.entries(FONT_FAMILY_LABELS).map(([value, label]) => ({ value, label }))}
      trailing={
        <Button
          variant="ghost"
          aria-label="Reset font"
          disabled={family === DEFAULT_FONT_FAMILY}
          onClick={() => updateUserSettings({ font_family: DEFAULT_FONT_FAMILY })}
        >
          Reset
        </Button>
      }
    />
  );
}
