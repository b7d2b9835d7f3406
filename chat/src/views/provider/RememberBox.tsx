import { Checkbox, type ToggleProps } from "@corvane/page/ui";
import { useId } from "react";

/** "Don't ask again", in a dialog's last row. */
export function RememberBox({ label, ...rest }: ToggleProps) {
  const id = useId();
  return (
    <label htmlFor={id} className="remember-box">
      <Checkbox {...rest} id={id} />
      {label}
    </label>
  );
}
