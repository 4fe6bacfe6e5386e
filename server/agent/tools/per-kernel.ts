import type { Kernel } from '../kernel'

/** A service that tools and catalogue share: made for a kernel when first asked for, and gone with it. */
export function perKernel<Service>(create: (kernel: Kernel) => Service): (kernel: Kernel) => Service {
  const made = new WeakMap<Kernel, { service: Service }>()
  return (kernel) => {
    let entry = made.get(kernel)
    if (!entry) {
      entry = { service: create(kernel) }
      made.set(kernel, entry)
    }
    return entry.service
  }
}
