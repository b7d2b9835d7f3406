interface ForeignTab {
  isClosed: boolean;
  /** What the application hears of it. */
  event?: "new-window" | "activate";
}

/** What becomes of a tab that the browser's own commands have opened. */
export function judgeForeignTab(url: string, hasWindow: boolean, platform: string = process.platform): ForeignTab {
  const isLink = /^https?:/.test(url);
  if (platform === "darwin") {
    // The user's own browser may be this very one: sent back to it, the address would open here again, without end.
    if (isLink) return { isClosed: false };
    // The dock shows the browser's icon, and a click on it opens an empty tab.
    return hasWindow ? { isClosed: true } : { isClosed: true, event: "activate" };
  }
  return isLink && hasWindow ? { isClosed: true, event: "new-window" } : { isClosed: true };
}
