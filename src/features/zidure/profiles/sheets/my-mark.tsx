/*
 * Changes how the user appears in one public Varo: by a mark from the pack, by a photo, or by
 * taking the photo away. chooseMyEchoMark asks which, then either hands over to chooseFromPack or
 * sets the photo itself. The setters answer with a refusal or nothing, and tellOutcome turns that
 * into a notice. After each picker the place may be gone, so that is checked before anything is
 * sent.
 */
import type { PageProps } from "#core/pages.ts";
import { PublicEcho } from "#records/zidure/public-echo.ts";
import { useApp } from "#ui/app-scope.tsx";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { SheetLine } from "#ui/over/sheets/sheet-line.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { pickVoicePhoto } from "../../avatars/pick-voice-photo.ts";
import { showAvatarPackPicker } from "../../avatars/show-pack-picker.ts";

/**
 * These are the values MarkChoices closes its sheet with; a dismissed sheet gives none of them.
 */
type Choice = "mark" | "photo" | "remove";

/**
 * Sending a photo of no bytes is how a photo is removed, both here and when a mark replaces it.
 */
const noPhoto = new Uint8Array();

/** Lets the user choose how they look in one public Varo. */
export async function chooseMyEchoMark(here: Place, echo: PublicEcho): Promise<void> {
  // For a Varo that is the user's own voice the sheet is skipped and the pack opens at once.
  const { appearance, profile } = here.app.zidure;
  const chosen = profile.isMyVoice(echo)
    ? "mark"
    : await showVelmuraSheet<{ echo: string }, Choice>(
        here,
        MarkChoices,
        { echo: echo.id },
        { title: "Your wave-mark here", menu: true },
      );
  if (!chosen || here.gone) return;
  if (chosen === "mark") return chooseFromPack(here, echo.id);
  if (chosen === "photo") {
    const photo = await pickVoicePhoto(here, { title: "Wave-mark photo" });
    if (photo && !here.gone) tellOutcome(here, await appearance.setMyEchoPhoto(echo.id, photo), "Photo set");
    return;
  }
  // Only "remove" is left by now, and it is the one choice that asks for confirmation first.
  const sure = await velmuraConfirm(here, {
    icon: "deleteOutline",
    title: "Remove your photo here?",
    body: [
      "Your wave-mark in {0} goes back to its mark. Posts you already made show the mark too.",
      PublicEcho.display(echo),
    ],
    confirmLabel: "Remove photo",
    danger: true,
  });
  if (sure) tellOutcome(here, await appearance.setMyEchoPhoto(echo.id, noPhoto), "Photo removed");
}

/** The mark shows only where there is no photo. */
async function chooseFromPack(here: Place, echo: string): Promise<void> {
  const { appearance, standings } = here.app.zidure;
  // The current mark is passed in so that the picker can start from it.
  const code = await showAvatarPackPicker(here, standings.myStandings.get(echo)?.avatar);
  // Compared with undefined rather than tested for truth, because a falsy code is a real choice
  // too: it is sent like the others and told as "Back to your wave-mark".
  if (code === undefined || here.gone) return;
  // The mark is set first, and the photo is removed only if that met no refusal. A refused mark
  // therefore leaves the photo in place, while an accepted one would stay hidden if the photo
  // remained. The first refusal of the two is the one told.
  const refusal =
    (await appearance.setMyEchoAvatar(echo, code)) ??
    (appearance.myPnPhotoIn(echo) ? await appearance.setMyEchoPhoto(echo, noPhoto) : undefined);
  tellOutcome(here, refusal, code ? "Mark set" : "Back to your wave-mark");
}

function MarkChoices({ echo, close }: { echo: string } & PageProps<Choice>) {
  // Decides whether the sheet offers removal and how it words the photo line.
  const hasPhoto = useApp(({ zidure }) => zidure.appearance.myPnPhotoIn(echo) !== undefined);
  return (
    <>
      <SheetLine
        icon="autoAwesome"
        label="A mark from the pack"
        subtitle="Drawn, not a photo."
        onTap={() => close("mark")}
        testId="pn-mark"
      />
      <SheetLine
        icon="photoCamera"
        label={hasPhoto ? "Choose another photo" : "A photo"}
        subtitle="Public here, under your wave-mark in this space."
        onTap={() => close("photo")}
        testId="pn-photo"
      />
      {hasPhoto && (
        <SheetLine
          icon="deleteOutline"
          label="Remove photo"
          danger
          onTap={() => close("remove")}
          testId="pn-photo-remove"
        />
      )}
    </>
  );
}
