/*
 * Lets the user pick a new photo, hands it to the service and tells how that went, all as one
 * action whose busy state marks the button.
 */
import { Icon } from "#ui/elements/icons/icon.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useAction } from "#ui/use-action.ts";
import { pickVoicePhoto } from "../../avatars/pick-voice-photo.ts";
import styles from "../pages/profile.module.css";

/** Stands on the picture of the user's own profile. */
export function ProfilePhotoButton() {
  const here = usePlace();
  const change = useAction(async () => {
    const photo = await pickVoicePhoto(here);
    // Ends quietly if no photo was picked, or if the place has gone while the picker was open.
    if (!photo || here.gone) return;
    tellOutcome(here, await here.app.zidure.appearance.setVoicePhoto(photo), "Profile photo updated");
  });
  return (
    <TipButton
      className={styles.edit}
      label="Change profile photo"
      aria-disabled={change.busy}
      data-testid="v4-profile-avatar-edit"
      onClick={() => change.run()}
    >
      <Icon name="edit" size={14} />
    </TipButton>
  );
}
