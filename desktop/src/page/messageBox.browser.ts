import type { MessageBox } from "../desktop.ts";
import { BRAND_MARK } from "./frameIcons.browser.ts";
import { openOverPage } from "./openOverPage.browser.ts";

/** Answers the index of the chosen button; Escape chooses the cancel button. */
export function askMessage({ type, message, detail, buttons, ...box }: MessageBox): Promise<number> {
  const dialog = document.createElement("dialog");
  dialog.className = `message-box ${type}`;
  dialog.role = "alertdialog";
  // Not by its title, which is mostly the studio's name.
  dialog.setAttribute("aria-label", message);
  // Without a studio behind it, it has to say whose it is.
  if (!document.querySelector("iframe")) dialog.insertAdjacentHTML("afterbegin", BRAND_MARK);
  dialog.append(Object.assign(document.createElement("h1"), { textContent: message }));
  if (detail) {
    const paragraphs = detail.split("\n\n");
    const texts = paragraphs.map((textContent) => Object.assign(document.createElement("p"), { textContent }));
    dialog.append(...texts);
    dialog.ariaDescribedByElements = texts;
  }
  const footer = document.createElement("footer");
  const cancel = box.cancelButton ?? buttons.length - 1;
  const first = box.defaultButton ?? 0;

  return new Promise((resolve) => {
    const choose = (index: number) => {
      close();
      resolve(index);
    };
    // What changes nothing comes first, the way on last.
    const others = buttons.map((_, index) => index).filter((index) => index !== cancel);
    for (const index of [cancel, ...others.reverse()]) {
      const button = Object.assign(document.createElement("button"), {
        textContent: buttons[index],
        autofocus: index === first,
        onclick: () => choose(index),
      });
      // Whoever puts the focus on the safe button asks before something is lost.
      if (buttons.length > 1 && index === first && index !== cancel) button.className = "primary";
      else if (first === cancel && index !== cancel) button.className = "danger";
      footer.append(button);
    }
    dialog.addEventListener("cancel", (event) => {
      event.preventDefault();
      choose(cancel);
    });
    dialog.append(footer);
    const close = openOverPage(dialog);
  });
}
