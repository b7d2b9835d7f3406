import { Icon } from "./Icon.tsx";

export interface ToggleProps {
  /** For assistive technology, when no text on the page is its `<label>`. */
  readonly label?: string;
  readonly id?: string;
  readonly checked: boolean;
  readonly onChange: (checked: boolean) => void;
  readonly disabled?: boolean;
}

/** Takes effect at once. */
export function Switch({ label, checked, onChange, ...rest }: ToggleProps) {
  return (
    <button
      {...rest}
      type="button"
      role="switch"
      aria-label={label}
      aria-checked={checked}
      className="switch"
      onClick={() => onChange(!checked)}
    />
  );
}

/** Belongs to something that takes effect later, such as a dialog's answer. */
export function Checkbox({ label, checked, onChange, ...rest }: ToggleProps) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a native box can't be drawn in the theme's colours.
    <button
      {...rest}
      type="button"
      role="checkbox"
      aria-label={label}
      aria-checked={checked}
      className="box"
      onClick={() => onChange(!checked)}
    >
      <Icon name="check" size={12} />
    </button>
  );
}
