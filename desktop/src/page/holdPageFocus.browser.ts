/** The page below forgets what had its focus as soon as something above has it. Answers how to give it back. */
export function holdPageFocus(): () => void {
  const content = document.querySelector("iframe");
  const focused = content?.contentDocument?.activeElement as HTMLElement | null | undefined;
  return () => {
    content?.contentWindow?.focus();
    focused?.focus({ preventScroll: true });
  };
}
