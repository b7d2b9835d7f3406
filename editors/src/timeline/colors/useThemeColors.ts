import { useAgentTheme } from "@corvane/page/theme";
import { useEffect, useMemo, useState } from "react";

/**
 * The theme whose colours the page has by now. While views render for a new theme, the old colours are still there: a
 * canvas that is drawn then would keep them.
 */
export function useAppliedThemeId(): string {
  const { effectiveThemeId } = useAgentTheme();
  const [applied, setApplied] = useState<string>(effectiveThemeId);
  useEffect(() => setApplied(effectiveThemeId), [effectiveThemeId]);
  return applied;
}

/** Colours for a canvas, read once for each theme: `useThemeColors(readPianoRollPalette)`. */
export function useThemeColors<Colors>(read: (element: Element) => Colors): Colors {
  const themeId = useAppliedThemeId();
  return useMemo(() => read(document.body), [themeId, read]);
}
