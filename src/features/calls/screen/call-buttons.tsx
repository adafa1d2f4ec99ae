/*
 * Puts the voice and video buttons in a chat's header and starts the call they ask for. The
 * buttons differ only in the `video` flag, which goes through `callPerson` to a group call or to
 * the engine. What stands in the way of a call between two is told in a snack on the tap, not by
 * disabling a button.
 */
import { type Conversation, isFocus, isGroup, isSaved } from "#records/conversation.ts";
import { useApp } from "#ui/app-scope.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useAction } from "#ui/use-action.ts";
import { startGroupCall } from "../group/screen/call-flows.ts";
import { ledKeys } from "./led-keys.ts";

/** Calls whom this chat is with. The call's screen comes by itself. */
export async function callPerson(here: Place, conversation: Conversation, video: boolean): Promise<void> {
  const { contact } = conversation;
  // Groups leave here first, so the checks below apply only to a call to one person.
  if (isGroup(contact)) return startGroupCall(here, conversation, video);
  const { blocks, calls } = here.app;
  // The order matters: the block check and `startCall` both need an account. Someone blocked while
  // another call is live gets the text about unblocking.
  if (!contact.accountId) showVelmuraSnack(here, "Calls need a connected :Handle", { duration: 1400 });
  // Nothing is sent to them, so it would only seem to ring.
  else if (blocks.isBlocked(contact.accountId)) showVelmuraSnack(here, "Unblock them to call");
  else if (calls.live) showVelmuraSnack(here, "You are already in a call — leave it to start this one.");
  else await calls.engine.startCall(contact.accountId, video);
}

/** For the header of a chat with a person. */
export function CallButtons({ conversation }: { conversation: Conversation }) {
  const { contact } = conversation;
  const official = useApp(({ contacts }) => contacts.isOfficial(contact.accountId));
  // No buttons for official accounts or these kinds of chat. Only the header decides this;
  // `BothCalls` shows the buttons for whatever chat it is given.
  if (official || isGroup(contact) || isFocus(contact) || isSaved(contact)) return null;
  return <BothCalls conversation={conversation} />;
}

/** By voice and by video. */
export function BothCalls({ conversation }: { conversation: Conversation }) {
  const here = usePlace();
  const call = useAction((video: boolean) => callPerson(here, conversation, video));
  return [false, true].map((video) => (
    <IconButton
      key={String(video)}
      icon={video ? "videocam" : "call"}
      size={24}
      label={video ? "Video call" : "Voice call"}
      style={{ color: "var(--icon-tone, var(--green))" }}
      data-testid={video ? "chat-call-video" : "chat-call-audio"}
      onClick={() => call.run(video)}
      {...ledKeys}
    />
  ));
}
