// Seals and opens the frames that go over a call server.
import "livekit-client/e2ee-worker";
