// Gives each of the host's terminals a named pipe that only this user can open, once and not over the network, and
// relays its bytes over the standard streams. The messages are described in
// src/core/main/terminal/control/windows/broker-frames.ts. Written in C# 5, which every Windows can compile.
using System;
using System.Collections.Concurrent;
using System.Collections.Generic;
using System.IO;
using System.IO.Pipes;
using System.Net;
using System.Security.AccessControl;
using System.Security.Principal;
using System.Text;
using System.Threading.Tasks;
using System.Web.Script.Serialization;

/// <summary>
/// `Main` reads the host's messages one at a time, while each pipe is relayed and written on pool
/// tasks. They meet in `Channels` and `Output`: whoever removes a channel ends it, and whoever
/// holds the lock sends.
/// </summary>
static class Broker
{
    const int Protocol = 1;
    const int MaxFrameBytes = 131072;
    /// <summary>
    /// A full read grows to 43692 characters as Base64, well within the frame limit above.
    /// </summary>
    const int ReadBytes = 32768;

    sealed class Channel
    {
        public NamedPipeServerStream Pipe;
        // Each write follows the one before, and a shell that reads nothing holds up no other.
        public Task Written = Task.FromResult(true);
    }

    static readonly Stream Output = Console.OpenStandardOutput();
    /// <summary>
    /// Holds a channel from its creation until `End` takes it out; an id that isn't here counts as
    /// ended.
    /// </summary>
    static readonly ConcurrentDictionary<string, Channel> Channels = new ConcurrentDictionary<string, Channel>();

    static int Main()
    {
        var input = new BinaryReader(Console.OpenStandardInput());
        var json = new JavaScriptSerializer();
        for (;;)
        {
            // Blocks until four bytes have come or the input ends, so a short result means the
            // end.
            byte[] header = input.ReadBytes(4);
            // The host has gone.
            if (header.Length < 4) return 0;
            // The length is sent with its highest byte first: 0, 0, 1, 0 is 256. Four bytes of 255
            // make -1, which the next check turns away.
            int length = IPAddress.NetworkToHostOrder(BitConverter.ToInt32(header, 0));
            if (length < 2 || length > MaxFrameBytes) return 1;
            var message = json.Deserialize<Dictionary<string, object>>(Encoding.UTF8.GetString(input.ReadBytes(length)));
            switch ((string)message["type"])
            {
                case "hello":
                    if ((int)message["protocol"] != Protocol) return 1;
                    Send(new { type = "ready", protocol = Protocol });
                    break;
                case "create":
                    Create((string)message["channelId"]);
                    break;
                case "write":
                    Write((string)message["channelId"], Convert.FromBase64String((string)message["data"]));
                    break;
                case "close":
                    End((string)message["channelId"], null);
                    break;
                case "shutdown":
                    // Pool tasks don't keep the process alive, so returning also ends the open
                    // pipes and their relays.
                    return 0;
                default:
                    return 1;
            }
        }
    }

    static void Create(string channelId)
    {
        // A fresh random name for each channel; the host learns it from the `created` message.
        string name = "vorn-terminal-" + Guid.NewGuid().ToString("N");
        var channel = new Channel();
        try
        {
            var rights = new PipeSecurity();
            var network = new SecurityIdentifier(WellKnownSidType.NetworkSid, null);
            // A logon over the network carries this identity beside the user's own, and the denial
            // outweighs the permission below.
            rights.AddAccessRule(new PipeAccessRule(network, PipeAccessRights.FullControl, AccessControlType.Deny));
            rights.AddAccessRule(new PipeAccessRule(WindowsIdentity.GetCurrent().User, PipeAccessRights.ReadWrite, AccessControlType.Allow));
            // With one instance the name must be new, and there is no second connection.
            channel.Pipe = new NamedPipeServerStream(
                name, PipeDirection.InOut, 1, PipeTransmissionMode.Byte, PipeOptions.Asynchronous, ReadBytes, ReadBytes, rights);
        }
        catch (Exception)
        {
            // Nothing has been registered at this point, so there is no channel to end.
            Send(new { type = "refused", channelId });
            return;
        }
        // Registered before the relay starts, or a relay that failed at once would find nothing to
        // end. `created` is also sent first, so no data can precede it.
        Channels[channelId] = channel;
        Send(new { type = "created", channelId, endpoint = @"\\.\pipe\" + name });
        Task.Run(() => Relay(channelId, channel.Pipe));
    }

    static async Task Relay(string channelId, NamedPipeServerStream pipe)
    {
        try
        {
            // Closing the channel while it still waits disposes the pipe and makes this throw.
            // `End` then finds no channel and sends nothing.
            await Task.Factory.FromAsync(pipe.BeginWaitForConnection, pipe.EndWaitForConnection, null);
            var bytes = new byte[ReadBytes];
            // Zero bytes mean that the other side has closed its end.
            for (int count; (count = await pipe.ReadAsync(bytes, 0, bytes.Length)) > 0;)
            {
                Send(new { type = "data", channelId, data = Convert.ToBase64String(bytes, 0, count) });
            }
            End(channelId, "closed");
        }
        catch (Exception)
        {
            End(channelId, "failed");
        }
    }

    static void Write(string channelId, byte[] bytes)
    {
        Channel channel;
        // The host may write before it hears that the channel has ended; such bytes are dropped.
        if (!Channels.TryGetValue(channelId, out channel)) return;
        // Only the loop in `Main` replaces this task, so the chain needs no lock. A blocked write
        // holds a pool thread and not that loop.
        channel.Written = channel.Written.ContinueWith(before =>
        {
            try { channel.Pipe.Write(bytes, 0, bytes.Length); }
            catch (Exception) { End(channelId, "failed"); }
        });
    }

    // Without a type the host has ended the channel itself, and hears nothing.
    static void End(string channelId, string type)
    {
        Channel channel;
        // Removal succeeds for one caller only, so the pipe is disposed once and at most one final
        // message goes out, even when a read and a write fail together.
        if (!Channels.TryRemove(channelId, out channel)) return;
        channel.Pipe.Dispose();
        if (type != null) Send(new { type, channelId });
    }

    static void Send(object message)
    {
        // A serializer of its own for each call, since relays and the main loop may send at the
        // same time.
        byte[] body = Encoding.UTF8.GetBytes(new JavaScriptSerializer().Serialize(message));
        // Length and body must leave together: another message between them would make the host
        // misread all that follows.
        lock (Output)
        {
            Output.Write(BitConverter.GetBytes(IPAddress.HostToNetworkOrder(body.Length)), 0, 4);
            Output.Write(body, 0, body.Length);
            Output.Flush();
        }
    }
}
