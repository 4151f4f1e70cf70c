// A provider that registers its service, publishes on it and withdraws it, again and again.
#pragma once

namespace Tarnwell::stress {

// All in one session, on a calm network. Its heap, its threads and its descriptors must end as they began.
void registerAgainAndAgain();

}  // namespace Tarnwell::stress
