import { call, type Area } from '../calls.ts'

/** Which phones would be told; the sample server has no push service. */
export default (): Area => ({
  'push/register': call(
    {
      rid: 'text',
      manufacturer: 'text?',
      brand: 'text?',
      device: 'text?',
      model: 'text?',
      product: 'text?',
      device_id: 'text?',
    },
    () => true,
  ),

  'push/un-register': call({ rid: 'text' }, () => true),
})
