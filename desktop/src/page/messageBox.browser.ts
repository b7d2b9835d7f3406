import type { MessageBox } from "../desktop.ts";

const SIGNS = { none: "", info: "i", warning: "!", error: "×", question: "?" };

/** Answers the index of the chosen button; Escape chooses the cancel button. */
export function askMessage({ type, title, message, detail, ...box }: MessageBox): Promise<number> {
  const dialog = document.createElement("dialog");
  dialog.className = "message-box";
  dialog.setAttribute("aria-label", title ?? message);
  const sign = Object.assign(document.createElement("span"), { className: `sign ${type}`, textContent: SIGNS[type] });
  const text = document.createElement("div");
  text.append(Object.assign(document.createElement("h1"), { textContent: message }));
  if (detail) text.append(Object.assign(document.createElement("p"), { textContent: detail }));
  const buttons = document.createElement("footer");
  const cancel = box.cancelButton ?? box.buttons.length - 1;

  return new Promise((resolve) => {
    const choose = (index: number) => {
      // Back to the dialog that has asked. Keys would otherwise change the project beneath it.
      dialog.close();
      dialog.remove();
      if (!document.querySelector("dialog[open]")) document.querySelector("iframe")?.contentWindow?.focus();
      resolve(index);
    };
    box.buttons.forEach((label, index) => {
      const button = Object.assign(document.createElement("button"), {
        textContent: label,
        onclick: () => choose(index),
      });
      button.autofocus = index === (box.defaultButton ?? 0);
      buttons.append(button);
    });
    dialog.addEventListener("cancel", (event) => {
      event.preventDefault();
      choose(cancel);
    });
    dialog.append(...(type === "none" ? [] : [sign]), text, buttons);
    document.body.append(dialog);
    dialog.showModal();
  });
}
