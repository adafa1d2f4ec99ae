/*
 * Carries out two changes to a Varo, its topics and its picture, for the private and the public
 * kind alike. Each asks the user first, stops if nothing was chosen or the place is gone, then
 * sends the change and tells the outcome. Private Varos go through groups.admin, which answers
 * true or false, and public ones through zidure.appearance, which answers with a refusal or
 * nothing. problemOf turns the first form into the second, so tellOutcome can take both.
 */
import { useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { showAvatarCropper } from "#features/media/cropping/croppers.ts";
import { pickOnePhoto } from "#features/media/cropping/pick-one-photo.ts";
import { logError } from "#platform/log-error.ts";
import { admitPicture } from "#records/media/picture.ts";
import type { PublicEcho } from "#records/zidure/public-echo.ts";
import { VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { pickVoicePhoto } from "../../avatars/pick-voice-photo.ts";
import { TopicPicker } from "../../elements/topics/topic-chips.tsx";
import styles from "./sheets.module.css";
import type { PrivateVaro } from "./varo-facts.ts";

/**
 * Applies to a private Varo's picture; a public one is sent as pickVoicePhoto returns it.
 */
const photoScaling = { longest: 512, quality: 90, type: "image/jpeg" } as const;

/** A private Varo, or a public one. */
export type Varo = { readonly chat: PrivateVaro } | { readonly echo: PublicEcho };

/** Lets whoever runs a Varo say what it is about. */
export async function pickTopics(here: Place, varo: Varo, topics: readonly string[]): Promise<void> {
  // The sheet closes with the new list on Save and with nothing when dismissed.
  const chosen = await showVelmuraSheet<{ initial: readonly string[] }, readonly string[]>(
    here,
    TopicChoice,
    { initial: topics },
    { title: "Topics — up to 3" },
  );
  if (!chosen || here.gone) return;
  const { groups, zidure } = here.app;
  // The two kinds are told apart by which key the object has, so a Varo must carry either chat or
  // echo.
  const refusal =
    "chat" in varo
      ? problemOf(here, await groups.admin.setEchoTopics(varo.chat, chosen))
      : await zidure.appearance.setPublicTopics(varo.echo.id, chosen);
  tellOutcome(here, refusal, "Topics set");
}

/** Lets whoever runs a Varo choose its picture. */
export async function pickPicture(here: Place, varo: Varo): Promise<void> {
  const { groups, log, zidure } = here.app;
  // The public path ends inside this block, which lets TypeScript treat varo as private from there
  // on.
  if ("echo" in varo) {
    const picture = await pickVoicePhoto(here, { title: "Picture" });
    if (!picture || here.gone) return;
    return tellOutcome(here, await zidure.appearance.setPublicAvatar(varo.echo.id, picture), "Picture set");
  }
  // Covers picking, cropping, scaling and sending, so a picture that cannot be read ends in a
  // notice and a log entry rather than an unhandled rejection.
  try {
    const jpeg = await cutPicture(here);
    // No bytes means the user backed out or the place closed, and then nothing is told.
    if (jpeg && !here.gone)
      tellOutcome(here, problemOf(here, await groups.admin.groupSetAvatar(varo.chat, jpeg)), "Picture set");
  } catch (error) {
    logError(log, "varo_picture_fail", error);
    tellOutcome(here, "Could not open that picture.");
  }
}

/**
 * Picks, crops, admits and scales, in that order. Each step with a dialog is followed by a check
 * of the place, because it may close while the dialog is open.
 */
async function cutPicture(here: Place): Promise<Uint8Array | undefined> {
  const photo = await pickOnePhoto(here, { title: "Picture" });
  if (!photo || here.gone) return undefined;
  const square = admitPicture(await showAvatarCropper(here, photo, { title: "Picture" }), "avatar");
  if (!square || here.gone) return undefined;
  return (await here.app.program.platform.pictures.scaled(square, photoScaling)).bytes;
}

/**
 * The error is read from shared state on groups.admin, so call this directly after the change it
 * reports on. Success gives undefined, the same as a public setter that met no refusal.
 */
function problemOf({ app }: Place, done: boolean): string | undefined {
  return done ? undefined : (app.groups.admin.lastGroupError ?? "Something went wrong. Try again.");
}

function TopicChoice({ initial, close }: { initial: readonly string[] } & PageProps<readonly string[]>) {
  // A working copy: taps change this state alone, and the Varo's topics stay as they are until
  // Save. Save has no handler while the list is empty, so an empty choice cannot be sent.
  const [codes, setCodes] = useState(initial);
  return (
    <div className={styles.picking}>
      <TopicPicker codes={codes} onChange={setCodes} testId="varo-topic" />
      <VelmuraButton
        label="Save"
        icon="check"
        onPressed={codes.length > 0 ? () => close(codes) : undefined}
        testId="varo-topics-save"
      />
    </div>
  );
}
