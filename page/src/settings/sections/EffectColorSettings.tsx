/*
 * Lets the user choose how effects are colored and, in custom mode, a palette color for each
 * enabled effect kind. The mode and the map of custom colors are two separate settings. A kind
 * without an entry in the map shows its default color, and picking a swatch writes the whole map
 * again with that one kind replaced, so the other picks survive.
 */
import { resolveEffectColorMode } from "@corvane/agent";
import { EFFECT_KIND_LABELS, isTrackEffectKindEnabled, TRACK_EFFECT_KINDS } from "@corvane/sound-catalog";
import { EFFECT_COLOR_DEFAULTS } from "../../theme/effectColors.ts";
import { TRACK_PALETTE_SIZE, trackStyle } from "../../theme/trackColors.ts";
import { SettingsRow, SettingsSelectRow } from "../frame/SettingsRows.tsx";
import { useUserSetting, useUserSettingsActions } from "../UserSettingsProvider.tsx";

/**
 * The values are the strings that chooseMode receives, and "custom" must stay as it is, because
 * the swatch rows are drawn on that exact value.
 */
export const EFFECT_COLOR_MODE_OPTIONS = Object.freeze([
  { value: "inherit", label: "Inherit track" },
  { value: "rainbow", label: "Rainbow" },
  { value: "custom", label: "Custom" },
]);

export function EffectColorSettings() {
  const { updateUserSettings } = useUserSettingsActions();
  const mode = useUserSetting("effect_color_mode");
  const custom = useUserSetting("effect_color_custom");

  function chooseMode(value: string) {
    const effect_color_mode = resolveEffectColorMode(value);
    // True when custom is chosen while no color was ever stored. A map with even one entry is left
    // alone, so going from custom to rainbow and back keeps the user's picks.
    const isFirstTime = effect_color_mode === "custom" && Object.keys(custom).length === 0;
    // Mode and starting colors go out in one update, so custom mode is not stored without them.
    // When isFirstTime is false, the spread adds nothing and the stored map is not touched.
    updateUserSettings({
      effect_color_mode,
      ...(isFirstTime && { effect_color_custom: { ...EFFECT_COLOR_DEFAULTS } }),
    });
  }

  return (
    <>
      <SettingsSelectRow
        title="Effect colors"
        description="Choose how Device rack inserts are colored. Inherit track uses the track pigment. Rainbow assigns a distinct Corvane palette color to each effect. Custom lets you pick each effect from the Corvane palette."
        select={{ value: mode, onChange: (event) => chooseMode(event.target.value) }}
        options={EFFECT_COLOR_MODE_OPTIONS}
      />
      {mode === "custom" &&
        TRACK_EFFECT_KINDS.filter(isTrackEffectKindEnabled).map((kind) => (
          <SettingsRow
            key={kind}
            className="sub"
            title={EFFECT_KIND_LABELS[kind]}
            control={
              <ColorChoice
                name={`${EFFECT_KIND_LABELS[kind]} color`}
                value={custom[kind] ?? EFFECT_COLOR_DEFAULTS[kind]}
                onChange={(index) => updateUserSettings({ effect_color_custom: { ...custom, [kind]: index } })}
              />
            }
          />
        ))}
    </>
  );
}

interface ColorChoiceProps {
  readonly name: string;
  /** An index of the track palette. */
  readonly value: number;
  readonly onChange: (index: number) => void;
}

/**
 * Indexes count from 0 but names count from 1: the button called "Delay color 3" hands 2 to
 * onChange. A value outside the palette leaves all swatches unpressed.
 */
function ColorChoice({ name, value, onChange }: ColorChoiceProps) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset brings a frame and a layout of its own.
    <div role="group" aria-label={name} className="settings-swatches">
      {Array.from({ length: TRACK_PALETTE_SIZE }, (_, index) => (
        <button
          key={index}
          type="button"
          className="swatch"
          style={trackStyle(index)}
          title={`${name} ${index + 1}`}
          aria-label={`${name} ${index + 1}`}
          aria-pressed={index === value}
          onClick={() => onChange(index)}
        />
      ))}
    </div>
  );
}
