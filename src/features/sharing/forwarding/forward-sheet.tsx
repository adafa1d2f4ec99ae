import { useState } from "react";
import type { PageProps } from "#core/pages.ts";
import type { Conversation } from "#records/conversation.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { VelmuraTargetPicker } from "../picker/target-picker.tsx";

export function ForwardSheet({ title, close }: { title: string } & PageProps<Conversation[]>) {
  // As they were when it opened: a message that arrives must not move the rows under the pointer.
  const { conversations, orgs } = useAppState();
  const [targets] = useState(() =>
    conversations.shareInTargets.filter((chat) => orgs.orgForwardAllowed(chat)),
  );
  return <VelmuraTargetPicker targets={targets} verb={title} titleIcon="forward" onSend={close} />;
}
