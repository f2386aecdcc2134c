/** Under which numbers the server knows the modules that others than they themselves speak of. */
export const moduleIds = {
  agenda: 12,
  customer: 100,
  mail: 200,
  product: 501,
  file: 701,
  followUp: 3900,
} as const
