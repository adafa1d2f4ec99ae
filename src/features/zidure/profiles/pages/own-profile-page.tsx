/*
 * Sets the user's own profile in a page that can be closed, with a back button and the menu at the
 * start of its bar and a button for a new post beside it. The photo button is handed over as well,
 * but the profile draws it only while the user has a voice.
 */
import type { PageProps } from "#core/pages.ts";
import { attempt } from "#ui/attempt.ts";
import { BackButton } from "#ui/elements/buttons/back-button.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { V4PostFab } from "../../elements/forms/v4-buttons.tsx";
import { createPost } from "../../front/create-post.ts";
import { ProfileMenuButton } from "../own/profile-menu-button.tsx";
import { ProfilePhotoButton } from "../own/profile-photo-button.tsx";
import { V4Profile } from "./own-profile.tsx";
import styles from "./profile.module.css";

/** The user's own profile where it was opened by its @handle. */
export function OwnProfilePage({ close }: PageProps) {
  const here = usePlace();
  return (
    <div className={styles.route}>
      <V4Profile
        leading={
          <>
            <BackButton data-testid="v4-profile-back" onClick={() => close()} />
            <ProfileMenuButton />
          </>
        }
        onFace={<ProfilePhotoButton />}
      />
      <V4PostFab testId="v4-profile-fab" onTap={() => attempt(here, () => createPost(here, "clip"))} />
    </div>
  );
}
