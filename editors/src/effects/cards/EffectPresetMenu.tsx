/*
 * Turns a list of preset names into a card menu whose button shows the current name. A name serves
 * as value, label and key at once, so names must be unique.
 */
import { EFFECT_PRESET_MENU_WIDTH, Icon } from "@corvane/page/ui";
import { CardMenu } from "./CardMenu.tsx";

interface EffectPresetMenuProps {
  readonly preset: string;
  readonly presets: readonly string[];
  readonly accent: string;
  readonly enabled: boolean;
  readonly onSelect: (name: string) => void;
  readonly placement?: "below" | "above";
}

/** Names the preset that an effect is nearest to, and offers the others, also while the effect is bypassed. */
export function EffectPresetMenu(props: EffectPresetMenuProps) {
  const { preset, presets, accent, enabled, onSelect, placement = "below" } = props;
  // With a single preset the button is disabled, loses its chevron and has the preset's name as
  // its tooltip. Being bypassed only changes the class, never whether a choice can be made.
  const hasChoice = presets.length > 1;
  return (
    <CardMenu
      value={preset}
      options={presets.map((name) => ({ value: name, label: name }))}
      onSelect={onSelect}
      listLabel="Preset"
      accent={accent}
      placement={placement}
      disabled={!hasChoice}
      title={hasChoice ? "Select preset" : preset}
      className={`pick preset-menu ${enabled ? "" : "bypassed"}`}
      style={{ width: EFFECT_PRESET_MENU_WIDTH }}
    >
      <span className="cut">{preset}</span>
      {hasChoice && <Icon name="chevron-down" size={12} />}
    </CardMenu>
  );
}
