/** 0: applied for, 1: bound, 2: rejected or unbound. */
type BindingStatus = 0 | 1 | 2

/** A device that somebody asked to sign in with, as the wire has it. */
export interface DeviceBinding {
  id: number
  device_id: string
  /**
   * Decides whether `checked_at` is filled: the entry still applied for has none.
   */
  status: BindingStatus
  name: string
  mobile: string
  device_type: string
  remark: string
  /**
   * Text with the year first, so sorting it as text sorts by time.
   */
  created_at: string
  /**
   * When the request was decided, or `null` while it waits.
   */
  checked_at: string | null
}

/**
 * One entry for each status, so the three cases can be tried at once. The array is shared by its
 * importers, and a change to an entry is seen by them all.
 */
export const deviceBindings: DeviceBinding[] = [
  {
    id: 1,
    device_id: 'c7e1f0a2-4b9d-4f8e-a3c5-0d6b7e8f9a10',
    status: 1,
    name: '林悦',
    mobile: '13800000007',
    device_type: 'android',
    remark: '出差时查看客户和订单',
    created_at: '2025-03-04 09:12:40',
    checked_at: '2025-03-04 10:05:11',
  },
  {
    id: 2,
    device_id: '5A2D9C14-77B0-4E61-8F3A-B1C2D3E4F506',
    status: 0,
    name: '钱进',
    mobile: '13800000016',
    device_type: 'ios',
    remark: '新换的手机，旧手机已停用',
    created_at: '2025-06-16 16:48:02',
    checked_at: null,
  },
  {
    id: 3,
    device_id: '0f9e8d7c-6b5a-4938-8271-605f4e3d2c1b',
    status: 2,
    name: '彭飞',
    mobile: '13800000020',
    device_type: 'android',
    remark: '验货时拍照上传',
    created_at: '2024-11-21 08:30:15',
    checked_at: '2025-01-08 14:22:37',
  },
]
