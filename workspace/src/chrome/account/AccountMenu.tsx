/*
 * Shows who is signed in at the foot of a menu that opens above that row, with a settings button
 * beside it. The trigger measures itself on a click, and those bounds both open the menu and place
 * it. The profile comes from a cache outside the component, so the name and picture can be there
 * on the first draw. Menu entries share one builder that closes the menu and then runs the action,
 * which goes to the shell store, the platform adapter or the sign-out hook.
 */
import { shellStore } from "@corvane/page/appState";
import { pageBuildSettings } from "@corvane/page/desktop";
import { useAuth } from "@corvane/page/session";
import {
  focusOpenedMenu,
  formatCommandShortcut,
  formatCommandTitle,
  handleMenuKeyNavigation,
  Icon,
  IconButton,
  type IconName,
  isLeftByTab,
  MENU_ITEM_ICON_CLASS,
  MENU_PANEL_CLASS,
  MENU_SEPARATOR_CLASS,
  MENU_SHORTCUT_CLASS,
  menuItemClassName,
  ThemedPortal,
  useEscapeKey,
  usePlatformAdapter,
  useReturnFocus,
} from "@corvane/page/ui";
import { type CSSProperties, useLayoutEffect, useRef, useState } from "react";
import { useSignOut } from "../../boot/studio/useSignOut.ts";
import { accountDisplayName } from "./accountDisplayName.ts";
import { ThemeMenu } from "./ThemeMenu.tsx";
import { forgetProfile, useProfile } from "./useProfile.ts";
import "../chrome.css";

/** The signed-in user, and everything that is theirs rather than a project's. */
export function AccountMenu() {
  const { authUser } = useAuth();
  const trigger = useRef<HTMLButtonElement>(null);
  // Position and open state in one: null means closed. It is measured at the click and not again
  // while the menu is open.
  const [bounds, setBounds] = useState<Pick<DOMRect, "left" | "top"> | null>(null);
  const profile = useProfile(authUser?.id ?? null);
  // Never empty, since accountDisplayName ends with the word Account, so a first character can be
  // taken from it below. Spreading splits by code points and keeps a character made of two UTF-16
  // units whole.
  const name = accountDisplayName(authUser, profile);
  const hint = authUser ? "" : "Sign in";
  return (
    <div className="account">
      <button
        ref={trigger}
        type="button"
        className="row grow"
        aria-label={hint ? `Account, ${name}, ${hint}` : `Account, ${name}`}
        aria-haspopup="dialog"
        aria-expanded={bounds !== null}
        data-testid="studio-account-trigger"
        onClick={() => setBounds(trigger.current?.getBoundingClientRect() ?? null)}
      >
        <Face picture={profile?.avatar_url} initial={authUser && [...name][0]!.toUpperCase()} />
        <span className="cut grow" title={name}>
          {name}
        </span>
        {hint && <span className="label account-hint">{hint}</span>}
      </button>
      <IconButton
        icon="settings"
        size="toolbar"
        label="Settings"
        title={formatCommandTitle("app.settings", "Settings")}
        className="account-settings"
        onClick={openSettings}
      />
      {bounds && <Menu above={bounds} onClose={() => setBounds(null)} onShowShortcuts={showShortcuts} />}
    </div>
  );
}

interface FaceProps {
  /**
   * Missing while no profile is known, which leads to the initial.
   */
  readonly picture: string | null | undefined;
  /**
   * Null when nobody is signed in; the user icon stands there then.
   */
  readonly initial: string | null;
}

function Face({ picture, initial }: FaceProps) {
  // Holds the address that failed rather than a flag: when the profile brings another picture,
  // that one is tried without any reset.
  const [broken, setBroken] = useState<string | null>(null);
  if (picture && picture !== broken) {
    return <img className="account-face" src={picture} alt="" onError={() => setBroken(picture)} />;
  }
  // A letter drawn as a picture: as text it would stand before the name that is read aloud.
  return (
    <span className="account-face" data-initial={initial ?? undefined}>
      {!initial && <Icon name="user" size={12} />}
    </span>
  );
}

const showShortcuts = () => shellStore.getState().openModal("keyboard-shortcuts");
const openSettings = () => shellStore.getState().setActiveDesktopPage("settings");

const GAP_PX = 8;

interface MenuProps {
  readonly above: Pick<DOMRect, "left" | "top">;
  readonly onClose: () => void;
  readonly onShowShortcuts: () => void;
}

function Menu({ above, onClose, onShowShortcuts }: MenuProps) {
  const menu = useRef<HTMLDivElement>(null);
  const { openExternal } = usePlatformAdapter();
  const signOut = useSignOut();
  const { siteUrl } = pageBuildSettings;
  useEscapeKey(onClose, { modal: true });
  useReturnFocus(true, menu);
  // Runs before the browser paints, so the menu isn't seen without its focus.
  useLayoutEffect(() => focusOpenedMenu(menu.current), []);

  // With tabIndex -1 the entries are no Tab stops; handleMenuKeyNavigation gets the keys from the
  // menu around them.
  const item = (icon: IconName, label: string, run: () => void, testId?: string, shortcut?: string) => (
    <button
      type="button"
      role="menuitem"
      tabIndex={-1}
      data-testid={testId}
      className={menuItemClassName()}
      onClick={() => {
        // Closing is queued before the action runs, so the menu goes away even if the action
        // throws.
        onClose();
        run();
      }}
    >
      <Icon name={icon} size={14} className={MENU_ITEM_ICON_CLASS} />
      <span className="cut">{label}</span>
      {shortcut && <span className={MENU_SHORTCUT_CLASS}>{shortcut}</span>}
    </button>
  );
  const { openModal } = shellStore.getState();
  // Anchored by its lower edge, so its height needn't be known. In a window 700 high with the
  // trigger's top at 650, bottom is 700 - 650 + 8 = 58, which ends the menu at 642, 8 above the
  // trigger.
  const place = {
    left: above.left,
    bottom: window.innerHeight - above.top + GAP_PX,
    "--agent-pop-origin": "left bottom",
  } as CSSProperties;
  // A click on the layer around the menu closes it. The menu stops its own clicks from bubbling
  // there; otherwise a choice of theme would close it too.
  return (
    <ThemedPortal>
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: Escape does the same. */}
      <div role="dialog" aria-modal="true" aria-label="Account" className="account-layer" onClick={onClose}>
        <div
          ref={menu}
          role="menu"
          aria-label="Account"
          tabIndex={-1}
          data-testid="studio-account-menu"
          className={`${MENU_PANEL_CLASS} popup`}
          style={place}
          onClick={(event) => event.stopPropagation()}
          onKeyDown={(event) => {
            // Tab out of the menu closes it; other keys go to the menu's navigation.
            if (isLeftByTab(event.currentTarget, event)) onClose();
            else handleMenuKeyNavigation(event);
          }}
        >
          {item("settings", "Settings", openSettings, undefined, formatCommandShortcut("app.settings"))}
          <ThemeMenu />
          <hr className={MENU_SEPARATOR_CLASS} />
          {item("message-square", "Send feedback", () => openModal("support-report"))}
          {siteUrl && item("circle-help", "User manual", () => openExternal(`${siteUrl}/docs`))}
          {item("sparkles", "Welcome tour", () => openModal("welcome-tour"), "studio-account-welcome-tour")}
          {item("keyboard-music", "Keyboard shortcuts", onShowShortcuts, "studio-account-keyboard-shortcuts")}
          <hr className={MENU_SEPARATOR_CLASS} />
          {item("log-out", "Sign out", () => {
            // The cached profile outlives this menu, so unmounting wouldn't clear it. It is
            // emptied before signing out begins.
            forgetProfile();
            signOut();
          })}
        </div>
      </div>
    </ThemedPortal>
  );
}
