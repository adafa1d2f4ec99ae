/*
 * Puts the first settings page together. The rows come from the root page's data, while the header
 * buttons, the cards above the rows and the version line below them are handed to the shared
 * settings screen as slots. Each button takes the place it stands in and opens its sheet, viewer
 * or composer from there, through an action hook.
 */
import { showStoryComposer } from "#features/flashes/composer/show-composer.ts";
import { openStoryViewer } from "#features/flashes/viewer/open-viewer.ts";
import { showAddContactSheet } from "#features/people/invites/show-add-contact.ts";
import { RotationCard } from "#features/security/new-words/rotation-card.tsx";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { InitialsAvatar } from "#ui/avatars/initials-avatar.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { SettingsScreen } from "#ui/settings/frame/settings-screen.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { ProfileHero } from "../profile/profile-hero.tsx";
import { PhraseCard } from "./phrase-card.tsx";
import { rootPage } from "./root-page.ts";
import styles from "./settings-root.module.css";

/** The first page of the settings: who the user is, and the doors to all the others. */
export function SettingsRoot() {
  // The footer's version comes from the running build, not from a text kept here.
  const { version } = useAppState().program.build;
  return (
    <SettingsScreen
      page={rootPage}
      actions={
        <>
          <AddContactButton />
          <MyFlashesButton />
        </>
      }
      above={
        <>
          <RotationCard />
          <ProfileHero />
          <PhraseCard />
        </>
      }
      below={
        <Text verbatim as="p" className={styles.footer} data-testid="settings-footer">
          {`Velmura · ${version}`}
        </Text>
      }
    />
  );
}

/** Leads to what the user has posted, or else to a first Vazad. */
function MyFlashesButton() {
  // The place is needed both to reach the app's list of stories and to open the viewer or the
  // composer from here.
  const here = usePlace();
  const picture = useApp(({ avatars }) => avatars.myAvatarPath);
  // The list is read when the button is pressed, not when it is drawn, so a story posted in
  // between already counts. With an empty list the viewer would have nothing to show, so the
  // composer opens instead.
  const open = useAction(() =>
    here.app.flashes.list.myStories.length > 0 ? openStoryViewer(here, "") : showStoryComposer(here),
  );
  return (
    <TipButton className={styles.me} label="My Flashes" data-testid="settings-my-flashes" onClick={open.run}>
      <InitialsAvatar size={36} avatarPath={picture} online />
    </TipButton>
  );
}

function AddContactButton() {
  const here = usePlace();
  // The sheet belongs to the place of this button, which is why the place is taken during render
  // and kept for the press.
  const add = useAction(() => showAddContactSheet(here));
  return <IconButton icon="qrCodeScanner" size={24} label="Add by QR / code" onClick={add.run} />;
}
