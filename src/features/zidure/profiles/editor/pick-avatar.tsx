import type { PageProps } from "#core/pages.ts";
import type { Picture } from "#records/media/picture.ts";
import type { Place } from "#ui/over/place.ts";
import { SheetLine } from "#ui/over/sheets/sheet-line.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { pickVoicePhoto } from "../../avatars/pick-voice-photo.ts";
import { showAvatarPackPicker } from "../../avatars/show-pack-picker.ts";

type Kind = "mark" | "photo";

/** Lets the user choose a drawn face or a photo for their @handle. Who has a photo chooses another one. */
export async function pickAvatar(
  here: Place,
  present: string,
): Promise<{ pav: string; photo: undefined } | { photo: Picture } | undefined> {
  const kind = here.app.zidure.profile.myVoice?.avatar
    ? "photo"
    : await showVelmuraSheet<object, Kind>(here, AvatarKinds, {}, { title: "Choose an avatar", menu: true });
  // The place may have gone while the sheet was open, and then no second picker may open on it.
  if (!kind || here.gone) return undefined;
  if (kind === "photo") {
    const photo = await pickVoicePhoto(here);
    // The keys matter to a caller that merges the result into a form: a photo leaves pav
    // untouched, while a mark brings photo as undefined and so drops a photo chosen before.
    return photo && { photo };
  }
  const pav = await showAvatarPackPicker(here, present, { forVoice: true });
  return pav ? { pav, photo: undefined } : undefined;
}

function AvatarKinds({ close }: PageProps<Kind>) {
  return (
    <>
      <SheetLine
        icon="autoAwesome"
        label="A mark from the pack"
        subtitle="Drawn, not a photo."
        onTap={() => close("mark")}
        testId="voice-avatar-mark"
      />
      <SheetLine
        icon="photoCamera"
        label="A photo"
        subtitle="Public, like your profile."
        onTap={() => close("photo")}
        testId="voice-avatar-photo"
      />
    </>
  );
}
