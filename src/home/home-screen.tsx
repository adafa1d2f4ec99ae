import { Text } from "../ui/text/text.tsx";
import { ChatsScreen } from "./chats/chats-screen.tsx";

/** Where an account that is open begins. */
export function HomeScreen() {
  return (
    <main>
      <Text as="h1">Velmura</Text>
      <ChatsScreen />
    </main>
  );
}
