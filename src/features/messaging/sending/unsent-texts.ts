/**
 * Texts that tell the user why a message wasn't sent.
 */
export const tooLong = "This message is too long to send. Split it into shorter ones.";
export const notKept = "This message couldn't be saved, so it wasn't sent. Free up some space and try again.";
