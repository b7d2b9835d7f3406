// Runs in the page's head before any other code or style has loaded, so that the very first paint has the user's
// colours, text size and font. That is why it has its own copies of them; a test keeps them equal.
(function applyStoredShellTheme() {
  const colors = {
    studio: ["#11100F", "#F4F4F2"],
    paper: ["#ECECEA", "#1B1B1B"],
    "high-contrast-dark": ["#000000", "#F4F4F4"],
    "high-contrast-light": ["#FFFFFF", "#050505"],
  };
  const fontStacks = {
    helvetica: "'Helvetica Neue', Helvetica, Arial, sans-serif",
    system: "-apple-system, BlinkMacSystemFont, 'Segoe UI', system-ui, sans-serif",
  };
  const root = document.documentElement;
  try {
    const stored = localStorage.getItem("ravo.agent.themePreference");
    let id = stored === "custom" ? "studio" : stored;
    if (!Object.hasOwn(colors, id)) {
      const isDark = matchMedia("(prefers-color-scheme: dark)").matches;
      const hasContrast = matchMedia("(prefers-contrast: more), (forced-colors: active)").matches;
      id = hasContrast ? `high-contrast-${isDark ? "dark" : "light"}` : isDark ? "studio" : "paper";
    }
    const base = id === "paper" || id === "high-contrast-light" ? "light" : "dark";
    root.setAttribute("data-agent-theme", base);
    root.setAttribute("data-agent-theme-id", id);
    root.style.colorScheme = base;
    root.style.setProperty("--agent-core-sidebar", colors[id][0]);
    root.style.setProperty("--agent-core-ink", colors[id][1]);

    const typography = JSON.parse(localStorage.getItem("ravo.agent.typographyPreference") || "{}");
    const size = typography.chatFontSizePx;
    if (Number.isFinite(size)) {
      root.style.setProperty("--ravo-font-size-chat", `${Math.min(20, Math.max(10, Math.round(size)))}px`);
    }
    if (Object.hasOwn(fontStacks, typography.fontFamily)) {
      root.style.setProperty("--font-studio", fontStacks[typography.fontFamily]);
    }
  } catch {
    // What is set by now stays; the page sets the rest when it has loaded.
  }
})();
