import type { MenuLine } from "./frameMessages.ts";
import { holdPageFocus } from "./holdPageFocus.browser.ts";

const IS_MAC = navigator.platform.startsWith("Mac");

interface MenuBar {
  show(lines: MenuLine[]): void;
  /** Chooses the line whose keystroke this is. */
  takeKey(event: KeyboardEvent): boolean;
}

/** The application's menus in the window, reached by pointer, by F10 and the arrow keys. */
export function createMenuBar(choose: (line: MenuLine, viaAccelerator: boolean) => void): MenuBar {
  const bar = document.createElement("div");
  bar.id = "menu-bar";
  bar.setAttribute("role", "menubar");
  document.body.prepend(bar);
  let all: MenuLine[] = [];
  /** What each menu was made from. */
  const made: string[] = [];
  let giveFocusBack = () => {};
  let isByPointer = false;
  const takeFocus = () => {
    if (!bar.contains(document.activeElement)) giveFocusBack = holdPageFocus();
  };

  const close = (within: Element = bar) => {
    for (const open of within.querySelectorAll("[aria-expanded=true]")) open.setAttribute("aria-expanded", "false");
  };
  const isOpen = () => bar.querySelector("[aria-expanded=true]") !== null;

  function buttonFor(line: MenuLine): HTMLElement {
    if (line.type === "separator") return Object.assign(document.createElement("hr"), { role: "separator" });
    const button = document.createElement("button");
    // Tab stays in the page: only F10 knows what to give the focus back to.
    button.tabIndex = -1;
    const isCheckbox = line.type === "checkbox";
    button.setAttribute("role", isCheckbox ? "menuitemcheckbox" : "menuitem");
    if (isCheckbox) button.setAttribute("aria-checked", String(line.isChecked));
    button.disabled = !line.isEnabled;
    button.append(Object.assign(document.createElement("span"), { textContent: line.label }));
    if (line.accelerator) {
      button.append(Object.assign(document.createElement("kbd"), { textContent: keysText(line.accelerator) }));
    }
    if (line.type !== "submenu") {
      // A submenu beside it closes.
      button.onpointerenter = () => button.parentElement && close(button.parentElement);
      button.onclick = () => {
        close();
        giveFocusBack();
        choose(line, false);
      };
      return button;
    }
    const entry = document.createElement("div");
    entry.className = "menu";
    const list = document.createElement("div");
    list.setAttribute("role", "menu");
    list.append(...line.lines.map(buttonFor));
    button.setAttribute("aria-haspopup", "menu");
    button.setAttribute("aria-expanded", "false");
    const open = () => {
      if (entry.parentElement) close(entry.parentElement);
      button.setAttribute("aria-expanded", "true");
    };
    button.onclick = () => {
      const isHead = entry.parentElement === bar;
      if (isHead && button.getAttribute("aria-expanded") === "true") {
        close();
        giveFocusBack();
      } else open();
    };
    button.onpointerenter = () => isOpen() && open();
    entry.append(button, list);
    return entry;
  }

  bar.addEventListener("keydown", (event) => {
    const move = { ArrowDown: 1, ArrowUp: -1, ArrowRight: 1, ArrowLeft: -1 }[event.key];
    // One level at a time; at last the page has the keys again. Who came by pointer hasn't gone to the bar for its keys.
    if (event.key === "Escape" && (!leaveMenu(bar) || (isByPointer && !isOpen()))) giveFocusBack();
    if (!move) return;
    event.preventDefault();
    moveFocus(bar, event.key, move);
  });
  bar.addEventListener("pointerdown", () => {
    isByPointer = true;
    takeFocus();
  });
  // The page below has its own document: a press there shows only as a loss of focus here.
  addEventListener("blur", () => close());
  addEventListener("pointerdown", ({ target }) => bar.contains(target as Node) || close());

  return {
    show(lines) {
      all = lines;
      // The page may report a new state while somebody reads the menu.
      const open = [...bar.querySelectorAll("[aria-expanded=true]")].map(nameOf);
      const focused = bar.contains(document.activeElement) ? nameOf(document.activeElement!) : null;
      // Each edit changes an entry or two, and to make all menus anew would hold up the page.
      for (const [place, line] of lines.entries()) {
        const text = JSON.stringify(line);
        if (made[place] === text) continue;
        made[place] = text;
        const former = bar.children[place];
        if (former) former.replaceWith(buttonFor(line));
        else bar.append(buttonFor(line));
      }
      while (bar.children.length > lines.length) bar.lastElementChild!.remove();
      made.length = lines.length;
      if (open.length === 0 && focused === null) return;
      for (const button of bar.querySelectorAll("button")) {
        if (open.includes(nameOf(button))) button.setAttribute("aria-expanded", "true");
        if (nameOf(button) === focused) button.focus();
      }
    },
    takeKey(event) {
      if (event.key === "F10" && !event.shiftKey) {
        isByPointer = false;
        takeFocus();
        bar.querySelector("button")?.focus();
        return true;
      }
      const line = findLine(all, (one) => one.isRegistered && one.isEnabled && isKey(one.accelerator, event));
      if (line) choose(line, true);
      return line !== undefined;
    },
  };
}

/** Where an entry stands; no menu has two of the same name. */
const nameOf = (button: Element): string => {
  const above = button.closest("[role=menu]")?.previousElementSibling;
  return `${above ? nameOf(above) : ""}/${button.firstElementChild?.textContent}`;
};

/** Closes the innermost open menu. */
function leaveMenu(bar: HTMLElement): boolean {
  const innermost = [...bar.querySelectorAll<HTMLElement>("[aria-expanded=true]")].at(-1);
  innermost?.setAttribute("aria-expanded", "false");
  innermost?.focus();
  return innermost !== undefined;
}

function moveFocus(bar: HTMLElement, key: string, step: number) {
  const focused = document.activeElement as HTMLElement;
  const list = focused.closest("[role=menu]");
  const isSideways = key === "ArrowRight" || key === "ArrowLeft";
  if (!list && !isSideways) {
    if (focused.getAttribute("aria-expanded") === "false") focused.click();
    focused.parentElement?.querySelector<HTMLElement>("[role=menu] button:enabled")?.focus();
    return;
  }
  const submenu = focused.nextElementSibling;
  if (list && key === "ArrowRight" && submenu?.role === "menu") {
    focused.click();
    submenu.querySelector<HTMLElement>("button:enabled")?.focus();
    return;
  }
  if (key === "ArrowLeft" && list?.parentElement?.closest("[role=menu]")) {
    leaveMenu(bar);
    return;
  }
  const heads = [...bar.querySelectorAll<HTMLElement>(":scope > .menu > button")];
  const around = isSideways ? heads : entriesOf(list!);
  const from = isSideways ? heads.findIndex((head) => head.parentElement?.contains(focused)) : around.indexOf(focused);
  const next = around.at((from + step) % around.length);
  next?.focus();
  if (isSideways && list) next?.click();
}

/** Without those of its submenus. */
const entriesOf = (list: Element): HTMLElement[] =>
  [...list.querySelectorAll<HTMLElement>("button:enabled")].filter((entry) => entry.closest("[role=menu]") === list);

function findLine(lines: MenuLine[], matches: (line: MenuLine) => boolean): MenuLine | undefined {
  for (const line of lines) {
    const found = matches(line) ? line : findLine(line.lines, matches);
    if (found) return found;
  }
  return undefined;
}

/** The same keys on their other level: the browser zooms with them too, by a zoom of its own that stays for good. */
const OTHER_LEVELS: Record<string, { readonly key: string; readonly shiftKey: boolean }> = {
  plus: { key: "=", shiftKey: false },
  "-": { key: "_", shiftKey: true },
};

const KEY_NAMES: Record<string, string> = { plus: "+", minus: "-", space: " ", esc: "escape", return: "enter" };

function isKey(accelerator: string | undefined, event: KeyboardEvent): boolean {
  if (!accelerator) return false;
  const parts = accelerator.toLowerCase().split("+");
  const key = parts.pop()!;
  const command = parts.some((part) => part === "cmdorctrl" || part === "commandorcontrol");
  const wants = {
    ctrlKey: parts.includes("ctrl") || (command && !IS_MAC),
    metaKey: parts.includes("cmd") || (command && IS_MAC),
    shiftKey: parts.includes("shift"),
    altKey: parts.includes("alt"),
  };
  const other = OTHER_LEVELS[key];
  const isOtherLevel = event.key === other?.key && event.shiftKey === other.shiftKey;
  const sameKey = isOtherLevel || event.key.toLowerCase() === (KEY_NAMES[key] ?? key);
  // "+" itself needs the shift key on many keyboards.
  const ignoresShift = isOtherLevel || key === "plus";
  return (
    sameKey &&
    event.ctrlKey === wants.ctrlKey &&
    event.metaKey === wants.metaKey &&
    event.altKey === wants.altKey &&
    (ignoresShift || event.shiftKey === wants.shiftKey)
  );
}

function keysText(accelerator: string): string {
  const names: Record<string, string> = IS_MAC
    ? { CmdOrCtrl: "⌘", Cmd: "⌘", Ctrl: "⌃", Alt: "⌥", Shift: "⇧", Plus: "+" }
    : { CmdOrCtrl: "Ctrl", Plus: "+" };
  return accelerator
    .split("+")
    .map((part) => names[part] ?? part.replace("-", "−"))
    .join(IS_MAC ? "" : "+");
}
