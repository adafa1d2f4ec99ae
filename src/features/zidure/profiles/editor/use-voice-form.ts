import { useState } from "react";
import { sameData } from "#core/same-data.ts";
import type { Picture } from "#records/media/picture.ts";
import { PublicEcho } from "#records/zidure/public-echo.ts";
import { useApp } from "#ui/app-scope.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useAction } from "#ui/use-action.ts";
import { useChangedForm } from "#ui/use-changed-form.ts";
import { useNoWayBack } from "#ui/use-way-back.ts";
import { voiceStarter } from "../../avatars/voice-avatar.tsx";
import { pickAvatar } from "./pick-avatar.tsx";

interface VoiceForm {
  readonly handle: string;
  readonly name: string;
  readonly bio: string;
  /** A face from the pack. */
  readonly pav: string;
  /** Newly chosen. It is saved with the rest. */
  readonly photo: Picture | undefined;
  readonly requests: boolean;
  /** Where they can be chosen as well. */
  readonly topics: readonly string[] | undefined;
}

/** What the user changes about their @handle, until it is saved. */
export function useVoiceForm({ withTopics, close }: { withTopics: boolean; close: () => void }) {
  const here = usePlace();
  const { storeBoot, zidure } = here.app;
  const { appearance, profile, v4 } = zidure;
  const [changed, setChanged] = useState<Partial<VoiceForm>>({});
  // The profile may only be found while the form is open, and what the user leaves as it is must not be emptied then.
  const { blurb = "", dm = false, pav, title = "" } = useApp(({ zidure }) => zidure.profile.myVoice) ?? {};
  const stored: VoiceForm = {
    handle: "",
    name: title,
    bio: blurb,
    pav: pav ?? voiceStarter,
    photo: undefined,
    requests: dm,
    topics: withTopics ? v4.topics : undefined,
  };
  const form = { ...stored, ...changed };
  const [error, setError] = useState<string>();
  const change = (changes: Partial<VoiceForm>) => setChanged((before) => ({ ...before, ...changes }));

  const pick = useAction(async () => {
    const picked = await pickAvatar(here, form.pav);
    if (picked && !here.gone) change(picked);
  });
  const save = useAction(async () => {
    setError(undefined);
    const { bio, handle, name, pav, photo, requests, topics } = form;
    const had = profile.myVoice !== undefined;
    // Whoever has written more than that wants a profile, and would lose it.
    if (!had && topics && ![handle, name, bio].some((text) => text.trim())) {
      v4.setTopics(topics);
      close();
      return tellOutcome(here, undefined, "Your topics are saved");
    }
    const refusal = had
      ? await profile.updateVoice(changed.requests, {
          title: changed.name,
          blurb: changed.bio,
          pav: changed.pav,
        })
      : ((await profile.createVoice(handle, name, bio, pav)) ??
        (requests ? await profile.updateVoice(true) : undefined));
    // The lock may have come meanwhile. It closes this page, and behind it there is no profile to which the rest could be added.
    await here.app.until(() => storeBoot.storeSettled || here.app.ended.aborted);
    if (refusal !== undefined) return here.gone ? tellOutcome(here, refusal) : setError(refusal);
    if (topics) v4.setTopics(topics);
    const photoRefusal = photo && (await appearance.setVoicePhoto(photo));
    const voice = profile.myVoice;
    if (!here.gone) close();
    const saved =
      voice && !had ? (["Your profile {0} is live", PublicEcho.display(voice)] as const) : undefined;
    tellOutcome(here, photoRefusal, saved ?? "Your profile is saved");
  });
  // The page can't be left while it is being saved: what comes of that would be lost.
  useNoWayBack(save.busy);
  useChangedForm(!sameData(inOrder(form), inOrder(stored)) && !save.busy);

  return { form, change, error, pick, save };
}

/** A topic that was turned off and on again stands last. */
function inOrder(form: VoiceForm): VoiceForm {
  return { ...form, topics: form.topics?.toSorted() };
}
