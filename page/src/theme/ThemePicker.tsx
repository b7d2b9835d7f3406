/*
 * Lets the user choose a theme from a group of cards, one for the system's scheme and one for each
 * known theme. The picker keeps no choice of its own: a click hands the preference to the
 * surrounding `AgentThemeProvider`, which passes it to its owner. The mark moves only once the
 * owner gives the provider the new `themeId`.
 */
import "./themePicker.css";
import type { ReactNode } from "react";
import { handleChoiceKeys } from "../ui/rovingFocus.ts";
import { useAgentTheme } from "./AgentThemeProvider.tsx";
import { AGENT_THEMES } from "./agentThemes.ts";
import { SystemThemePreview, ThemePreview } from "./ThemePreview.tsx";

export function ThemePicker({ className = "" }: { className?: string }) {
  // Throws outside an `AgentThemeProvider`. This is the preference, not the theme it leads to:
  // with "system", only the System card is marked, even while a listed theme is showing.
  const { themeId, setThemeId } = useAgentTheme();
  return (
    <div role="radiogroup" aria-label="Theme" className={`theme-picker ${className}`} onKeyDown={handleChoiceKeys}>
      <ThemeOptionCard
        label="System"
        caption="Matches your device"
        name="System theme (follows OS)"
        isSelected={themeId === "system"}
        // "custom" selects no card.
        isReachable={themeId === "system" || themeId === "custom"}
        onSelect={() => setThemeId("system")}
      >
        <SystemThemePreview />
      </ThemeOptionCard>
      {AGENT_THEMES.map((theme) => (
        <ThemeOptionCard
          key={theme.id}
          label={theme.name}
          caption={theme.base === "dark" ? "Dark" : "Light"}
          name={`${theme.name} theme`}
          isSelected={themeId === theme.id}
          isReachable={themeId === theme.id}
          onSelect={() => setThemeId(theme.id)}
        >
          <ThemePreview theme={theme} />
        </ThemeOptionCard>
      ))}
    </div>
  );
}

interface ThemeOptionCardProps {
  readonly label: string;
  readonly caption: string;
  /** For assistive technology. */
  readonly name: string;
  /**
   * Apart from `isReachable` because the two differ for "custom": no card is checked then, but
   * System still takes the Tab key, or the keyboard couldn't enter the group.
   */
  readonly isSelected: boolean;
  /** One card of the group takes part in the tab order. */
  readonly isReachable: boolean;
  /**
   * Called at every click, also on the card that is already selected.
   */
  readonly onSelect: () => void;
  /** The picture above the label. */
  readonly children: ReactNode;
}

/**
 * A `tabIndex` of -1 takes a card out of the Tab order, but it can still be clicked, and focused
 * by script. The `aria-label` replaces the text inside as the button's name, so `name` has to say
 * enough without label and caption.
 */
function ThemeOptionCard({ label, caption, name, isSelected, isReachable, onSelect, children }: ThemeOptionCardProps) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a native radio button can't hold a picture and two lines.
    <button
      type="button"
      role="radio"
      aria-checked={isSelected}
      tabIndex={isReachable ? 0 : -1}
      aria-label={name}
      className="theme-option"
      onClick={onSelect}
    >
      {children}
      <b className="cut" title={label}>
        {label}
      </b>
      <small>{caption}</small>
    </button>
  );
}
