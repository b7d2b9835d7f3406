interface Keys {
  key: string;
  shiftKey: boolean;
  ctrlKey: boolean;
  metaKey: boolean;
  altKey: boolean;
}

/**
 * New windows, printing, saving the page, the list of the browser's processes and the like: nothing that a studio's window
 * does. The browser's own zoom would stay for good. On a Mac, Cmd+H hides the application and Ctrl+Cmd+F fills the screen,
 * as in any other.
 */
export function isBrowserCommand(
  { key, shiftKey, ctrlKey, metaKey, altKey }: Keys,
  isMac = navigator.platform.startsWith("Mac"),
): boolean {
  const hasCommand = isMac ? metaKey && !ctrlKey && !/^h$/i.test(key) : ctrlKey;
  const isPlainKeys = /^F[1367]$/.test(key) || (key === "Escape" && shiftKey);
  return (hasCommand && !altKey && /^[ntpsoujhdgfkle+=_0-]$/i.test(key)) || isPlainKeys;
}
