/*
 * Puts the parts of the requests on a kit page with made-up data. One component draws the row and
 * the cards directly, the other gives buttons that open the pages and the sheet. The window test
 * finds these buttons by their labels, so a label can't be changed here alone.
 */
import kit from "#ui/kit/kit.module.css";
import { Openers } from "#ui/kit/openers.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { openVoiceMessagePage, showVoiceMessageSheet } from "./asking/open-voice-message.ts";
import { openEchoRequestPreview } from "./open-preview.ts";
import { openEchoRequests } from "./open-requests.ts";
import { RequestCard } from "./request-card.tsx";
import { EchoRequestsRow } from "./requests-row.tsx";
import type { VoiceRequest } from "./voice-request.ts";

/**
 * Written by hand and not decoded, which is why it can have an empty invite and a short pub that
 * the codec would refuse. Its note is long, to try the card's limit of two lines.
 */
const ana: VoiceRequest = {
  id: "r1",
  at: 0,
  kind: "voice",
  pub: "AbCdEfGhIjKl",
  handle: "ana",
  echo: undefined,
  invite: "",
  note: "We met at the harbour last summer. Shall we sail again before the autumn storms come, or is the boat ashore?",
  voice: { id: "ana", handle: "ana", title: "Ana of the lighthouse", pav: "paw:0", avatar: undefined },
  echoHandle: undefined,
};
/**
 * The other kind of sender, with an empty note. handle and voice have to be set to undefined, or
 * the spread would bring in those of the first request.
 */
const gardener: VoiceRequest = {
  ...ana,
  id: "r2",
  kind: "mark",
  pub: "MnOpQrStUvWx",
  handle: undefined,
  voice: undefined,
  note: "",
  echo: "gardeners",
  echoHandle: ":::gardeners",
};

/**
 * The third request gets an id of its own because the row uses ids as keys. Three requests make
 * the line end in "+ 2 others".
 */
export function RequestsToTalk() {
  const here = usePlace();
  return (
    <div className={kit.column}>
      <EchoRequestsRow requests={[ana, gardener, { ...ana, id: "r3" }]} fresh />
      <RequestCard here={here} request={ana} />
      <RequestCard here={here} request={gardener} />
    </div>
  );
}

/** The profile to which a request goes is looked up, so "@ben" has to be there. */
export function AskingToTalk() {
  const here = usePlace();
  // Looked up at each press, so a profile that was made after the page opened is found too. While
  // there is none, the buttons do nothing.
  const found = async () => (await here.app.zidure.profile.voiceByHandle("ben")).voice;
  return (
    <Openers
      of={{
        "Message requests": () => openEchoRequests(here),
        "One request": () => openEchoRequestPreview(here, ana),
        "Message @ben": async () => {
          const ben = await found();
          if (ben) await openVoiceMessagePage(here, ben);
        },
        "Message @ben in a sheet": async () => {
          const ben = await found();
          if (ben) await showVoiceMessageSheet(here, ben);
        },
      }}
    />
  );
}
