/** On Windows a window's inner height is wrong for a moment after it was maximised; that of what is seen isn't. */
export function followViewportHeight(): void {
  const { visualViewport } = window;
  const publish = () => {
    const height = visualViewport?.height || window.innerHeight;
    if (height > 0) document.documentElement.style.setProperty("--desktop-viewport-height", `${height}px`);
  };
  publish();
  window.addEventListener("resize", publish);
  visualViewport?.addEventListener("resize", publish);
  visualViewport?.addEventListener("scroll", publish);
}
