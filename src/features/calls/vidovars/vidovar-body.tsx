import type { BubbleProps } from "#features/chat/bubble/bubble-props.ts";
import { useAppData } from "#ui/app-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { VidovArCard } from "./vidovar-card.tsx";

/** The card of a planned call in a chat. All cards of one call show how it stands now. */
export function VidovArBody({ message }: BubbleProps) {
  const schedule = useAppData(({ calls }) => calls.vidovArs.scheduleOf(message));
  return schedule ? <VidovArCard schedule={schedule} inChat /> : <Text>VidovAr</Text>;
}
