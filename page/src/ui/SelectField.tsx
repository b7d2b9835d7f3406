import type { ComponentProps } from "react";
import { buttonClassName } from "./Button.tsx";
import { Icon } from "./Icon.tsx";

/** The browser's own list, for settings and dialogs. Its children are `<option>`s. */
export function SelectField({ className = "", ...rest }: ComponentProps<"select">) {
  return (
    <span className={`select ${className}`}>
      <select {...rest} className={buttonClassName()} />
      <Icon name="chevron-down" size={12} />
    </span>
  );
}
