// What every settings section is made of. All texts come from the section.
import "./settings.css";
import type { ComponentProps, ReactElement, ReactNode } from "react";
import { Button } from "../../ui/Button.tsx";
import { Icon } from "../../ui/Icon.tsx";
import { SelectField } from "../../ui/SelectField.tsx";
import { Switch } from "../../ui/Toggles.tsx";
import { SettingsRefreshButton } from "./SettingsRefreshButton.tsx";

interface SettingsSectionProps {
  readonly title: string;
  readonly description?: string;
  readonly actions?: ReactNode;
  /** Has a button that reads the account's data anew. */
  readonly refreshable?: boolean;
  readonly children?: ReactNode;
}

export function SettingsSection({ title, description, actions, refreshable, children }: SettingsSectionProps) {
  return (
    <section ref={showFromStart} aria-label={title} className="settings-section">
      <header>
        <div className="grow">
          <h2>{title}</h2>
          {description && <p>{description}</p>}
        </div>
        {actions}
        {refreshable && <SettingsRefreshButton />}
      </header>
      {children}
    </section>
  );
}

/** The section before it may have been scrolled. */
const showFromStart = (section: HTMLElement | null) => section?.closest(".settings-scroll")?.scrollTo(0, 0);

interface SettingsGroupProps {
  readonly label?: string;
  readonly description?: string;
  readonly tone?: "default" | "danger";
  /** Rows. */
  readonly children?: ReactNode;
}

export function SettingsGroup({ label, description, tone = "default", children }: SettingsGroupProps) {
  return (
    <SettingsHeading label={label} description={description}>
      <div className={`card ${tone}`}>{children}</div>
    </SettingsHeading>
  );
}

/** A group without a card, for what is no row. */
export function SettingsHeading({ label, description, children }: Omit<SettingsGroupProps, "tone">) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset brings a frame and a layout of its own.
    <div role="group" aria-label={label} className="settings-group">
      {label && <h3>{label}</h3>}
      {description && <p>{description}</p>}
      {children}
    </div>
  );
}

interface SettingsRowProps {
  readonly title: string;
  readonly description?: string;
  readonly control: ReactNode;
  readonly controlWidth?: number | string;
  /** "sub" belongs to the row above. */
  readonly className?: string;
}

export function SettingsRow({ title, description, control, controlWidth, className = "" }: SettingsRowProps) {
  return (
    <div className={`setting ${className}`}>
      <div>
        <div>{title}</div>
        {description && <p>{description}</p>}
      </div>
      <div className="do" style={{ width: controlWidth }}>
        {control}
      </div>
    </div>
  );
}

interface SettingsActionRowProps extends Pick<SettingsRowProps, "title" | "description"> {
  /** In practice a button. */
  readonly action: ReactElement;
}

export const SettingsActionRow = ({ action, ...rest }: SettingsActionRowProps) => (
  <SettingsRow {...rest} control={action} />
);

export { Switch as SettingsSwitch };

export interface SettingsToggleRowProps extends Pick<SettingsRowProps, "title" | "description"> {
  readonly enabled: boolean;
  readonly onChange: (enabled: boolean) => void;
  readonly disabled?: boolean;
  /** For assistive technology, when it isn't the title. */
  readonly label?: string;
}

export function SettingsToggleRow({ enabled, onChange, disabled, label, ...rest }: SettingsToggleRowProps) {
  const control = <Switch label={label ?? rest.title} checked={enabled} onChange={onChange} disabled={disabled} />;
  return <SettingsRow {...rest} control={control} />;
}

export interface SettingsSelectOption {
  readonly value: string | number;
  readonly label: string;
  readonly disabled?: boolean;
}

interface SettingsSelectRowProps extends Pick<SettingsRowProps, "title" | "description"> {
  /** Handed to the list as they are: its value, what a choice does, its name and tooltip. */
  readonly select: Omit<ComponentProps<"select">, "children" | "className">;
  readonly options: readonly SettingsSelectOption[];
  /** Stands beside the list, such as a button that resets it. */
  readonly trailing?: ReactNode;
}

export function SettingsSelectRow({ select, options, trailing, ...rest }: SettingsSelectRowProps) {
  const list = (
    <SelectField aria-label={rest.title} {...select}>
      {options.map(({ value, label, disabled }) => (
        <option key={value} value={value} disabled={disabled}>
          {label}
        </option>
      ))}
    </SelectField>
  );
  return (
    <SettingsRow
      {...rest}
      control={
        <>
          {list}
          {trailing}
        </>
      }
    />
  );
}

interface SettingsErrorCardProps {
  readonly title: string;
  readonly message: string;
  readonly onRetry?: () => void;
  readonly retryLabel?: string;
}

/** Stands where data should stand that couldn't be loaded. */
export function SettingsErrorCard({ title, message, onRetry, retryLabel = "Try again" }: SettingsErrorCardProps) {
  return (
    <div role="alert" className="card setting settings-error">
      <div>
        <Icon name="circle-alert" />
        <div>
          <div>{title}</div>
          <p>{message}</p>
        </div>
      </div>
      {onRetry && (
        <div className="do">
          <Button icon="refresh-cw" onClick={onRetry}>
            {retryLabel}
          </Button>
        </div>
      )}
    </div>
  );
}
