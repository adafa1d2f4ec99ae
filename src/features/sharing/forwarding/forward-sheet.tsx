/*
 * Lets the user pick chats to forward to, out of the share targets that orgForwardAllowed lets
 * through, and closes the page with those picked.
 */
import type { PageProps } from "#core/pages.ts";
import type { Conversation } from "#records/conversation.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { VelmuraTargetPicker } from "../picker/target-picker.tsx";

export function ForwardSheet({ title, close }: { title: string } & PageProps<Conversation[]>) {
  const { conversations, orgs } = useAppState();
  const targets = conversations.shareInTargets.filter((chat) => orgs.orgForwardAllowed(chat));
  return <VelmuraTargetPicker targets={targets} verb={title} titleIcon="forward" onSend={close} />;
}
