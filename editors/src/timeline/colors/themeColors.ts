import { formatColor, parseColorText } from "./colorText.ts";

/** For each colour, the style variable that holds it, and what it is where there is no theme. */
type ColorTokens<Name extends string> = Readonly<Record<Name, readonly [variable: string, fallback: string]>>;
export type ThemeColors<Name extends string> = Readonly<Record<Name, string>>;

const CACHE_SIZE = 8;

/**
 * Reads colours for a canvas from the theme in which an element stands. A canvas can't use style variables, and asking
 * the browser to resolve one is slow: the same theme is asked once.
 */
export function createThemeColorReader<Name extends string>(tokens: ColorTokens<Name>) {
  const names = Object.keys(tokens) as Name[];
  const cache = new Map<string, ThemeColors<Name>>();
  return (element: Element): ThemeColors<Name> => {
    const style = getComputedStyle(element);
    const values = names.map((name) => style.getPropertyValue(tokens[name][0]).trim());
    const key = values.join("|");
    const known = cache.get(key);
    if (known) return known;
    const resolve = (color: (name: Name, index: number) => string) =>
      Object.fromEntries(names.map((name, index) => [name, color(name, index)])) as Record<Name, string>;
    const colors = withProbe(element, (computed) =>
      resolve((name, index) => {
        const [variable, fallback] = tokens[name];
        const color = values[index] ? parseColorText(computed(`var(${variable})`)) : null;
        return color ? formatColor(color) : fallback;
      }),
    );
    if (cache.size >= CACHE_SIZE) cache.clear();
    cache.set(key, colors);
    return colors;
  };
}

/** The browser says what a colour comes to only on an element that stands in the page. */
function withProbe<Result>(element: Element, read: (computed: (color: string) => string) => Result): Result {
  const probe = document.createElement("span");
  probe.hidden = true;
  (element.parentElement ?? element).append(probe);
  try {
    return read((color) => {
      probe.style.color = color;
      return getComputedStyle(probe).color;
    });
  } finally {
    probe.remove();
  }
}
