/*
 * Wraps the user's own profile for use as a tab and adds the controls that depend on the window's
 * width, which it takes from the desk context.
 */
import { attempt } from "#ui/attempt.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { V4PostFab } from "../elements/forms/v4-buttons.tsx";
import { EchoesMark } from "../elements/posts/echoes-mark.tsx";
import { ProfileMenuButton } from "../profiles/own/profile-menu-button.tsx";
import { ProfilePhotoButton } from "../profiles/own/profile-photo-button.tsx";
import { V4Profile } from "../profiles/pages/own-profile.tsx";
import { createPost } from "./create-post.ts";
import { useDesk } from "./desk.ts";
import styles from "./profile-tab.module.css";

/** The user's own profile, as a tab. Its menu stands beside it where there is room. */
export function ProfileTab() {
  const here = usePlace();
  // `hasPanels` implies `wide` but needs more room. In a two-pane window 800 wide, the mark and
  // the menu button show and the post button doesn't; from 1184 on, the menu button goes too.
  const { hasPanels, wide } = useDesk();
  return (
    <div className={styles.tab}>
      <V4Profile
        leading={
          <>
            {wide && (
              <span className={styles.mark}>
                <EchoesMark size={40} testId="v4-profile-mark" />
              </span>
            )}
            {!hasPanels && <ProfileMenuButton />}
          </>
        }
        onFace={<ProfilePhotoButton />}
      />
      {!wide && <V4PostFab testId="v4-profile-fab" onTap={() => attempt(here, () => createPost(here))} />}
    </div>
  );
}
