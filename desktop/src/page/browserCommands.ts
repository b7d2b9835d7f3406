interface Keys {
  key: string;
  ctrlKey: boolean;
  metaKey: boolean;
  altKey: boolean;
}

/**
 * New windows, printing, saving the page and the like: nothing that a studio's window does. On a Mac, Cmd+H hides the
 * application and Ctrl+Cmd+F fills the screen, as in any other.
 */
export function isBrowserCommand(
  { key, ctrlKey, metaKey, altKey }: Keys,
  isMac = navigator.platform.startsWith("Mac"),
): boolean {
  const hasCommand = isMac ? metaKey && !ctrlKey && !/^h$/i.test(key) : ctrlKey;
  return (hasCommand && !altKey && /^[ntpsoujhdgfkle]$/i.test(key)) || /^F[1367]$/.test(key);
}
