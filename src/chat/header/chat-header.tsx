import { VelmuraAppBar } from "../../ui/app-bar.tsx";
import { useApp } from "../../ui/app-scope.tsx";
import { useVisitState } from "../visit-scope.tsx";

/** Whom the chat is with, and its menu. */
export function ChatHeader() {
  const { conversation } = useVisitState();
  const name = useApp(({ contacts }) => contacts.contactDisplay(conversation.contact));
  return <VelmuraAppBar title={["{0}", name]} />;
}
