/*
 * Draws the user's picture, :Handle, Veze and account ID, each with its own tap action. All values
 * come from app state and none is copied here, so a change made in a sheet shows up once the state
 * has it. The picture and the Veze open sheets that do their own storing, while the :Handle is
 * saved straight from its inline editor.
 */
import { showFlashAudienceSheet } from "#features/flashes/audience/show-audience.ts";
import { InlineHandleEditor } from "#features/people/handles/inline-handle-editor.tsx";
import { useApp } from "#ui/app-scope.tsx";
import { MyAvatar } from "#ui/avatars/avatar.tsx";
import { AccountIdCard } from "#ui/elements/codes/account-id-card.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import styles from "./profile-hero.module.css";
import { showSetAvatarSheet } from "./show-set-avatar.ts";
import { editStatus } from "./veze-sheet.tsx";

/** The user as others see them, at the top of the settings. */
export function ProfileHero() {
  const here = usePlace();
  // An empty status counts as none and shows "Say something…". A real one is the user's own words,
  // so it is drawn verbatim and not translated.
  const { handle, status, id } = useApp(({ handles, relayAccountId }) => ({
    handle: handles.myHandle,
    status: handles.myStatus,
    id: relayAccountId,
  }));
  const edit = useAction(() => editStatus(here));
  const editPicture = useAction(() => showSetAvatarSheet(here));
  // Passed to the :Handle editor as onTap only once a :Handle exists. Before that onTap is
  // undefined, which leaves the tap to the editor.
  const showAudience = useAction(() => showFlashAudienceSheet(here));
  return (
    <div className={styles.hero}>
      <TipButton
        className={styles.picture}
        label="Profile picture"
        data-testid="settings-hero-avatar"
        onClick={editPicture.run}
      >
        <MyAvatar size={128} />
        <span className={styles.camera}>
          <Icon name="photoCamera" size={18} />
        </span>
      </TipButton>
      <InlineHandleEditor
        placeholder="Set your :Handle"
        handle={handle}
        save={(text) => here.app.handles.setHandle(text)}
        onTap={handle ? showAudience.run : undefined}
      />
      <button type="button" className={styles.veze} data-testid="veze-edit" onClick={edit.run}>
        <Text as="strong">Veze</Text> <Icon name="edit" size={15} />{" "}
        {status ? <Text verbatim>{status}</Text> : <Text className={styles.none}>Say something…</Text>}
      </button>
      <AccountIdCard value={id} caption="Your Account ID · tap to copy" copiedText="Account ID copied" />
    </div>
  );
}
