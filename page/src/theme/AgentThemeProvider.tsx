// Every view stands inside this provider, so the sheets come with it. The build would drop them from an index file.
import "../ui/base.css";
import "../ui/controls.css";
import "../ui/floating.css";
import "../ui/values.css";
import type { FontFamily, ThemePreference } from "@corvane/agent";
import { createContext, type ReactNode, useContext, useEffect, useLayoutEffect, useMemo, useState } from "react";
import { setActiveTheme } from "./activeTheme.ts";
import { type AgentThemeId, getAgentTheme } from "./agentThemes.ts";
import { applyAppearance } from "./applyTheme.ts";
import {
  getSystemColorScheme,
  resolveEffectiveThemeId,
  type SystemColorScheme,
  watchSystemColorScheme,
} from "./systemColorScheme.ts";
import type { ThemeBase } from "./themeLayers.ts";

interface AgentThemeContextValue {
  /** What the user chose. */
  readonly themeId: ThemePreference;
  /** What "system" stands for now; "custom" stays "custom". */
  readonly effectiveThemeId: AgentThemeId | "custom";
  readonly base: ThemeBase;
  readonly setThemeId: (preference: ThemePreference) => void;
}

interface AgentThemeProviderProps {
  readonly themeId: ThemePreference;
  readonly fontFamily: FontFamily;
  readonly chatFontSizePx: number;
  readonly onThemeChange: (preference: ThemePreference) => void;
  readonly children?: ReactNode;
}

const AgentThemeContext = createContext<AgentThemeContextValue | null>(null);

export function AgentThemeProvider(props: AgentThemeProviderProps) {
  const { themeId, fontFamily, chatFontSizePx, onThemeChange, children } = props;
  const scheme = useSystemColorScheme(themeId === "system");
  const effectiveThemeId = resolveEffectiveThemeId(themeId, scheme);
  const theme = getAgentTheme(effectiveThemeId);
  // Views below ask for track colours while they render, thus before any effect.
  setActiveTheme(theme);

  const [isMounted, setMounted] = useState(false);
  useLayoutEffect(
    () => applyAppearance(document.documentElement, { preference: themeId, scheme, chatFontSizePx, fontFamily }),
    [themeId, scheme, chatFontSizePx, fontFamily],
  );
  // The first themed view renders only after the tokens are there.
  useLayoutEffect(() => setMounted(true), []);

  const value = useMemo<AgentThemeContextValue>(
    () => ({ themeId, effectiveThemeId, base: theme.base, setThemeId: onThemeChange }),
    [themeId, effectiveThemeId, theme, onThemeChange],
  );
  if (!isMounted) return null;
  return (
    <AgentThemeContext value={value}>
      <div className="theme-root" data-agent-theme={theme.base} data-agent-theme-id={theme.id}>
        {children}
      </div>
    </AgentThemeContext>
  );
}

export function useAgentTheme(): AgentThemeContextValue {
  const value = useContext(AgentThemeContext);
  if (!value) throw new Error("useAgentTheme must be used within an AgentThemeProvider");
  return value;
}

/** The operating system's scheme, followed only while it counts. */
function useSystemColorScheme(isFollowed: boolean): SystemColorScheme {
  const [scheme, setScheme] = useState(getSystemColorScheme);
  useEffect(() => {
    if (!isFollowed) return undefined;
    const read = () => setScheme(getSystemColorScheme());
    read();
    return watchSystemColorScheme(read);
  }, [isFollowed]);
  return scheme;
}
